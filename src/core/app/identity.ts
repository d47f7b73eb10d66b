/** How the application calls itself towards the system. */
export const APP_DISPLAY_NAME = 'PelvoDevu';
export const APP_USER_MODEL_ID = 'com.zarn.desktop';
export const TOAST_ACTIVATOR_CLSID = '{8F3B9C21-4A7E-4D5A-9C11-C1A0D35A70B1}';

export const BRAND_PNG_NAME = 'brand-notify.ico';
export const PRODUCT_ICO_NAME = 'icon.ico';
export const BRAND_ICON_PNG_NAME = 'tray-icon.png';
export const TRAY_ICON_PNG_NAME = 'tray-icon.png';
