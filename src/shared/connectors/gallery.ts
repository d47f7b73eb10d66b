/** Values of the gallery's connector page. */

export const CONNECTOR_PAGE_TYPE = 'CONNECTOR';

/** The `code` of a reply that carries no directory because the last one is still current. */
export const DATA_NO_CHANGE = 'DATA_NO_CHANGE';
