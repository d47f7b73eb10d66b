export { type QuarnUploadDeps, uploadFileToQuarn } from './quarn-upload.ts';
