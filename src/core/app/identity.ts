/** How the application calls itself towards the user and the system. */
export const APP_DISPLAY_NAME = 'PelvoDevu';
export const APP_USER_MODEL_ID = 'com.zarn.desktop';
