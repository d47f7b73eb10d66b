export { createFeedback, logPackDir } from './create-feedback.ts';
