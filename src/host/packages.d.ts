/**
 * Declares packages without types of their own, so imports from them have the type `any`.
 */
declare module 'pouchdb-adapter-http';
declare module 'pouchdb-adapter-idb';
declare module 'pouchdb-replication';
declare module 'react-dom/server';
