export { AppProxy } from '../network/app-proxy.ts';
