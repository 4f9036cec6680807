import http_adapter from 'pouchdb-adapter-http';
import idb_adapter from 'pouchdb-adapter-idb';
import PouchDB from 'pouchdb-core';
import replication from 'pouchdb-replication';

/** PouchDB with its data in the browser's IndexedDB, and with replication. */
export const Documents = PouchDB.plugin(idb_adapter).plugin(http_adapter).plugin(replication);
