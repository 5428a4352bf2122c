/*
 * Reports when watched folders disappear or return, by watching their parents: `/w/a` and `/w/b`
 * share one watch on `/w`. An event is only a hint; after a short delay `stat` decides, and the
 * holders are told only if the answer differs from the last one. A lost or failed watch is set up
 * again by a timer, and a parent is kept until its last holder releases.
 */
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { classifyWatchError, watchFolder } from '../plain-watch.ts'

type OnExistence = (exists: boolean) => void

export interface PathWatches {
  /** Tells of each change, and of a folder that is missing from the start. Answers the release. */
  take(path: string, onExistence: OnExistence): () => void
}

interface Parent {
  /** The watched paths by folder name. */
  pathByBasename: Map<string, { path: string; holders: Set<OnExistence>; exists: boolean; check?: NodeJS.Timeout }>
  /**
   * Absent while no watch stands, which tells `take` to arm the parent at once.
   */
  close?: () => void
  retryTimer?: NodeJS.Timeout
}

/** `git worktree move` renames the folder before it says so in the admin folder. */
const checkDelayMs = 250
const retryDelayMs = 5000

/** Tells when a worktree's folder vanishes or comes back, by one watch on each folder that holds some. */
export function createPathWatches(logger: ScopedLogger): PathWatches {
  const parents = new Map<string, Parent>()

  function check(parent: Parent, name: string) {
    const watched = parent.pathByBasename.get(name)
    // A check that is already waiting covers further events, so a burst of them costs one `stat`.
    if (!watched || watched.check) return
    const look = async () => {
      // Cleared before the `stat`, so that an event arriving during it can schedule another look.
      delete watched.check
      const exists = await stat(watched.path).then(
        () => true,
        (err: unknown) => classifyWatchError(err) !== 'missing',
      )
      if (exists === watched.exists) return
      watched.exists = exists
      // A copy, since a holder may release or take while it is being told.
      for (const tell of Array.from(watched.holders)) tell(exists)
    }
    watched.check = setTimeout(() => void look(), checkDelayMs).unref()
  }

  function arm(parentDir: string, parent: Parent) {
    const checkAll = () => parent.pathByBasename.keys().forEach((name) => check(parent, name))
    const onTrouble = (err: unknown, delayMs: number) => {
      delete parent.close
      if (err && classifyWatchError(err) !== 'missing') logger.debug(`parent watch on ${parentDir}`, { err })
      parent.retryTimer = setTimeout(() => arm(parentDir, parent), delayMs).unref()
    }
    clearTimeout(parent.retryTimer)
    try {
      parent.close = watchFolder(parentDir, {
        onEvent: (name) => (name === undefined ? checkAll() : check(parent, name)),
        onLost: (err) => onTrouble(err, checkDelayMs),
      })
    } catch (err) {
      onTrouble(err, retryDelayMs)
    }
    // Catches what changed before the watch stood. It runs also when watching failed, so each
    // retry, 5 seconds apart, still looks at the folders.
    checkAll()
  }

  return {
    take(path, onExistence) {
      const [parentDir, name] = [dirname(path), basename(path)]
      const parent = parents.getOrInsert(parentDir, { pathByBasename: new Map() })
      const watched = parent.pathByBasename.getOrInsert(name, { path, holders: new Set(), exists: true })
      watched.holders.add(onExistence)
      if (parent.close) check(parent, name)
      else arm(parentDir, parent)

      return () => {
        watched.holders.delete(onExistence)
        if (watched.holders.size > 0) return
        clearTimeout(watched.check)
        parent.pathByBasename.delete(name)
        if (parent.pathByBasename.size > 0) return
        clearTimeout(parent.retryTimer)
        parent.close?.()
        parents.delete(parentDir)
      }
    },
  }
}
