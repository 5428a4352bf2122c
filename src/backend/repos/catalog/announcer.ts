/*
 * Registers the one listener that the database calls after catalog changes, reads the changed
 * lists afresh and emits them. Services get a single `catalog-changed` with the lists together,
 * then pages get one event per list. The returned function takes the listener off again.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Turns committed changes of the catalog into events, for services first and then for pages. Answers what ends it. */
export function announceCatalogChanges({ db, events }: { db: AppDatabase; events: BackendEventEmitter }): () => void {
  db.setCatalogChangeListener((changed) => {
    // A list that did not change leaves no key here. Projects are read again after a change of
    // repositories too.
    const lists = {
      ...(changed.has('repos') && { repos: db.getRepos() }),
      ...(changed.has('fsResources') && { fsResources: db.listFsResources() }),
      ...((changed.has('projects') || changed.has('repos')) && { projects: db.listProjects() }),
    }
    // An emptied list is still announced, as an empty array is truthy.
    const trustedFolders = changed.has('trustedFolders') && db.listTrustedFolders()
    if (Object.keys(lists).length > 0) events.emit('catalog-changed', lists)
    if (lists.repos) events.emit('repos-changed', lists.repos)
    if (lists.fsResources) events.emit('fs-resources-changed', lists.fsResources)
    if (lists.projects) events.emit('projects-changed', lists.projects)
    if (trustedFolders) events.emit('trusted-folders-changed', trustedFolders)
  })
  return () => db.setCatalogChangeListener(null)
}
