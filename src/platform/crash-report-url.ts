/** Tells the native side where its own uncaught errors are reported. */
export interface CrashReportUrlModule {
  configure(url: string): void | Promise<void>;
}
