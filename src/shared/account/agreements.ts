export const SERVICE_TERMS_URL = 'https://www.pelvodevu.example/agreements/service-terms';
export const PRIVACY_POLICY_URL = 'https://www.pelvodevu.example/agreements/privacy-policy';
