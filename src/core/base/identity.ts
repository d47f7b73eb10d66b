/** The names that identify the application to the user and the operating system. */
export const APP_DISPLAY_NAME = 'PelvoDevu';
export const APP_USER_MODEL_ID = 'com.zarn.desktop';
/** The COM class through which Windows reports clicks on notifications. */
export const TOAST_ACTIVATOR_CLSID = '{8F3B9C21-4A7E-4D5A-9C11-C1A0D35A70B1}';
