import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { classifyWatchError, watchFolder } from '../plain-watch.ts'

export interface PathWatches {
  /** Answers the release. */
  take(path: string): () => void
}

interface Parent {
  /** By folder name. `gone`: it was reported, and is not again until it has been back. */
  paths: Map<string, { path: string; refcount: number; gone: boolean; check?: NodeJS.Timeout }>
  close?: () => void
  retry?: NodeJS.Timeout
}

/** `git worktree move` renames the folder before it says so in the admin folder. */
const checkDelayMs = 250
const retryDelayMs = 5000

/** Tells when a worktree's folder vanishes, by one watch on each folder that holds some. */
export function createPathWatches(onGone: (path: string) => void, logger: ScopedLogger): PathWatches {
  const parents = new Map<string, Parent>()

  function check(parent: Parent, name: string) {
    const watched = parent.paths.get(name)
    if (!watched || watched.check) return
    const look = async () => {
      delete watched.check
      const isMissing = await stat(watched.path).then(
        () => false,
        (err: unknown) => classifyWatchError(err) === 'missing',
      )
      const isNews = isMissing && !watched.gone && parent.paths.get(name) === watched
      watched.gone = isMissing
      if (isNews) onGone(watched.path)
    }
    watched.check = setTimeout(() => void look(), checkDelayMs).unref()
  }

  function arm(parentDir: string, parent: Parent) {
    const checkAll = () => parent.paths.keys().forEach((name) => check(parent, name))
    const onTrouble = (err: unknown, delayMs: number) => {
      delete parent.close
      if (err && classifyWatchError(err) !== 'missing') logger.debug(`parent watch on ${parentDir}`, { err })
      parent.retry = setTimeout(() => arm(parentDir, parent), delayMs).unref()
    }
    clearTimeout(parent.retry)
    try {
      parent.close = watchFolder(parentDir, {
        onEvent: (name) => (name === undefined ? checkAll() : check(parent, name)),
        onLost: (err) => onTrouble(err, checkDelayMs),
      })
    } catch (err) {
      onTrouble(err, retryDelayMs)
    }
    checkAll()
  }

  return {
    take(path) {
      const [parentDir, name] = [dirname(path), basename(path)]
      const parent = parents.getOrInsert(parentDir, { paths: new Map() })
      const watched = parent.paths.getOrInsert(name, { path, refcount: 0, gone: false })
      watched.refcount++
      if (parent.close) check(parent, name)
      else arm(parentDir, parent)

      return () => {
        if (--watched.refcount > 0) return
        clearTimeout(watched.check)
        parent.paths.delete(name)
        if (parent.paths.size > 0) return
        clearTimeout(parent.retry)
        parent.close?.()
        parents.delete(parentDir)
      }
    },
  }
}
