/*
 * Creates two key-value tables, one for plain text values and one for sealed secrets.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * STRICT makes `sealed` refuse text.
 */
export const providerConnectionMigrations: SqliteMigration[] = [
  {
    name: 'provider-connections-create',
    sql: `
      CREATE TABLE provider_values (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL) STRICT;
      CREATE TABLE provider_secrets (key TEXT PRIMARY KEY NOT NULL, sealed BLOB NOT NULL) STRICT`,
  },
]
