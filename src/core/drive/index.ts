export { uploadFileToQuarn } from './quarn-upload.ts';
