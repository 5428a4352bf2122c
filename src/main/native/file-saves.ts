import { randomUUID } from 'node:crypto'
import { open, rm, type FileHandle } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import type { SaveOutcome } from '#contract/desktop-channels/host-bridge.ts'
import type { Page } from '#platform/page.ts'
import type { Shell } from '#platform/shell.ts'
import type { NativeChannels } from './channels.ts'

/** A file that arrives in chunks. It takes its place only when all of it is there. */
interface Save {
  path: string
  partPath: string
  file: FileHandle
  size: number
  /** Chunks are written one after the other. */
  work: Promise<unknown>
  stopWatching(): void
}

/** Saves what pages hand over, each time where the person says. */
export function createFileSaves({ dialog, app }: Pick<Shell, 'dialog' | 'app'>): NativeChannels {
  const { save: showSaveDialog } = dialog
  if (!showSaveDialog) return {}
  const saves = new Map<string, Save>()
  const keyOf = (page: Page, saveId: string) => `${page.id} ${saveId}`
  const askForPath = (page: Page, name: string) =>
    // The name comes from a page, and must not lead out of the folder.
    showSaveDialog(page.window, { defaultPath: join(app.path('downloads'), basename(name.replaceAll('\\', '/'))) })

  const takeSave = (page: Page, saveId: string) => {
    const save = saves.get(keyOf(page, saveId))
    if (!save) throw new Error('This download is over')
    return save
  }
  const end = async (key: string, save: Save, isComplete: boolean) => {
    saves.delete(key)
    save.stopWatching()
    try {
      await save.work.finally(() => save.file.close())
      if (isComplete) await renameWhenFree(save.partPath, save.path)
    } finally {
      await rm(save.partPath, { force: true })
    }
  }

  return {
    'native:files:save-file': async (page, name, bytes): Promise<SaveOutcome> => {
      if (typeof name !== 'string' || !(bytes instanceof Uint8Array)) throw new TypeError('Invalid file save request')
      const path = await askForPath(page, name)
      if (!path) return 'canceled'
      await writeOutsideFile(path, bytes)
      return 'saved'
    },

    'native:files:save-begin': async (page, name) => {
      if (typeof name !== 'string') throw new TypeError('Invalid download request')
      const path = await askForPath(page, name)
      if (!path) return undefined
      const saveId = randomUUID()
      const key = keyOf(page, saveId)
      const partPath = `${path}.${saveId}.part`
      const file = await open(partPath, 'wx')
      const giveUp = () => void end(key, save, false).catch(() => {})
      const stops = [
        page.on('destroyed', giveUp),
        page.on('committed', (_url, isSameDocument) => !isSameDocument && giveUp()),
      ]
      const save: Save = {
        path,
        partPath,
        file,
        size: 0,
        work: Promise.resolve(),
        stopWatching: () => stops.forEach((stop) => stop()),
      }
      saves.set(key, save)
      if (page.destroyed) giveUp()
      return saveId
    },

    'native:files:save-chunk': async (page, saveId, offset, bytes) => {
      if (typeof saveId !== 'string' || !Number.isSafeInteger(offset) || !(bytes instanceof Uint8Array))
        throw new TypeError('Invalid download chunk')
      const save = takeSave(page, saveId)
      if (offset !== save.size) throw new Error('A part of the download is missing')
      save.size += bytes.length
      save.work = save.work.then(() => save.file.writeFile(bytes))
      await save.work
    },

    'native:files:save-end': async (page, saveId, complete, totalBytes): Promise<SaveOutcome> => {
      if (typeof saveId !== 'string' || typeof complete !== 'boolean' || !Number.isSafeInteger(totalBytes))
        throw new TypeError('Invalid download outcome')
      const save = takeSave(page, saveId)
      const isWhole = save.size === totalBytes
      await end(keyOf(page, saveId), save, complete && isWhole)
      if (complete && !isWhole) throw new Error('A part of the download is missing')
      return complete ? 'saved' : 'canceled'
    },
  }
}
