import http_adapter from 'pouchdb-adapter-http';
import sqlite_adapter from 'pouchdb-adapter-react-native-sqlite';
import PouchDB from 'pouchdb-core';
import replication from 'pouchdb-replication';

/** Documents in SQLite on the device, and their replication. */
export const Documents = PouchDB.plugin(sqlite_adapter).plugin(http_adapter).plugin(replication);
