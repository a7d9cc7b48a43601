/**
 * Everything that stands in for a service that isn't written yet, each as small as its callers allow. A stand-in goes
 * when its service comes; a test tells if one was forgotten.
 */
export * from './sources.js';
