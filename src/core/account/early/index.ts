export { SecureStore } from '../secure-store.ts';
