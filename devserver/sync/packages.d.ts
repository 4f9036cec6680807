/**
 * Declares three packages without types, so that whatever is imported from them is `any`.
 */
declare module 'pouchdb-core';
declare module 'pouchdb-adapter-memory';
declare module 'express-pouchdb';
