import http_adapter from 'pouchdb-adapter-http';

import PouchDB from 'pouchdb-core';
import replication from 'pouchdb-replication';
import sqlite_adapter from './sqlite-adapter';

/** Documents in SQLite on the device, and their replication. */
export const Documents = PouchDB.plugin(sqlite_adapter).plugin(http_adapter).plugin(replication);
