/** Both are set by the build; unit tests run without one. */
export const APP_VERSION: string = import.meta.env.APP_VERSION || "0.0.1";
/** Build time (yyMMddHHmm) and source revision. */
export const APP_BUILD_ID: string = import.meta.env.APP_BUILD_ID || APP_VERSION;
