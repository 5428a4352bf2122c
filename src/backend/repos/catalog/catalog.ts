import type { CatalogParts } from './catalog-parts.ts'
import { inspectRepoSource } from './inspect-source.ts'
import { createLocations } from './locations.ts'
import { createRepoRegistry } from './registry.ts'

/** Every change to the repositories, folders and trust of the catalog. Reads go to the database. */
export function createCatalog(parts: CatalogParts) {
  const registry = createRepoRegistry(parts)
  return {
    ...registry,
    ...createLocations(parts, registry),
    inspectRepoSource: (source: string) => inspectRepoSource(parts, source),
  }
}
