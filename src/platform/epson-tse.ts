/** Carries JSON requests to the TSE in an Epson receipt printer. A login lasts until logout or `closeSession`. */

export interface EpsonTseProbe {
  printerReachable: boolean;
  printerDeviceOk: boolean;
  tseAvailable: boolean;
  code: string;
}

export interface EpsonTseModule {
  operate(host: string, port: number, requestJson: string, timeoutMs: number): Promise<string>;
  probe(host: string, port: number, timeoutMs: number): Promise<EpsonTseProbe>;
  closeSession(host: string, port: number): Promise<boolean>;
}
