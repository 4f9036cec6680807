import http_adapter from 'pouchdb-adapter-http';

import PouchDB from 'pouchdb-core';
import replication from 'pouchdb-replication';
import sqlite_adapter from './sqlite-adapter';

/** PouchDB with its data in SQLite on the device, and with replication. */
export const Documents = PouchDB.plugin(sqlite_adapter).plugin(http_adapter).plugin(replication);
