/** Card readers that the device itself drives over Bluetooth. The maker offers such a module for phones only. */

export interface MerchantSdkStatus {
  loggedIn?: boolean;
  cardReaderConnected?: boolean;
  /** Of the merchant who is logged in. */
  merchantCode?: string | null;
  savedReader?: { serialNumber?: string; type?: string; batteryPercentage?: number } | null;
}

export interface MerchantSdkCheckoutRequest {
  /** In currency units. */
  total: number;
  currency: string;
  foreignTransactionId: string;
  title: string;
  skipSuccessScreen: boolean;
  skipFailedScreen: boolean;
}

export interface MerchantSdkCheckoutResult {
  status?: string;
  transactionCode?: string;
  transactionInfo?: {
    last4Digits?: string;
    cardType?: string;
    entryMode?: string;
    transactionCode?: string;
    merchantCode?: string;
  };
  /** Why the payment failed, for the cashier. */
  message?: string;
}

export interface MerchantSdkLoginResult {
  status?: string;
  loggedIn?: boolean;
  /** 1: success. */
  resultCode?: number;
  message?: string;
}

/** Login and payment last as long as their own screens are open. Failures may carry a `code`. */
export interface SumUpMerchantModule {
  login(affiliateKey: string, accessToken: string | null): Promise<MerchantSdkLoginResult>;
  isLoggedIn(): Promise<unknown>;
  getStatus(): Promise<MerchantSdkStatus>;
  checkout(request: MerchantSdkCheckoutRequest): Promise<MerchantSdkCheckoutResult>;
  logout(): Promise<unknown>;
  /** The module's own page to pair and connect a reader. */
  openCardReaderPage(): Promise<unknown>;
  prepareForCheckout(): Promise<unknown>;
}
