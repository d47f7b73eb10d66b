export { AppUpdateService } from './update-service.ts';
