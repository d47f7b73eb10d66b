export { createComplainPartition } from './complaint/complain-partition.ts';
export { ComplainService } from './complaint/complain-service.ts';
export { FeedbackService } from './feedback-service.ts';
