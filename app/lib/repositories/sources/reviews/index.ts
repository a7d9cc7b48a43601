export * from './jobs.js';
export * from './results.js';
export { hashReview, reviewFile, type ReviewContext } from './review-file.js';
export * from './rounds.js';
export * from './settings.js';
