/*
 * Opens the directory picker, sends the chosen path to the back end and hands back what was added
 * together with that path. A picker left without a choice and an answer of another kind both end
 * as undefined, while a refused request is thrown as an error that carries the path.
 */
import { useMutation } from '@tanstack/react-query'
import type { AddedLocation } from '#common/repositories/catalog.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { parentPath } from '#ui/components/directory-picker/picker-paths.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'

/** The back end's refusal of a folder that the person chose. */
export class AddFolderError extends Error {
  override readonly name = 'AddFolderError'
  readonly path: string

  constructor(path: string, cause: unknown) {
    super(errorMessage(cause), { cause })
    this.path = path
  }
}

export type AddedFolder = Extract<AddedLocation, { kind: 'repo' | 'folder' }> & { path: string }

export interface AddFolder {
  /** Answers nothing without a choice, or when there is no such folder. */
  addFromFolder: () => Promise<AddedFolder | undefined>
  isPending: boolean
}

/** Lets the person choose a folder and adds it to the catalogue. */
export function useAddFolderAsRepository(): AddFolder {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { pick } = useDirectoryPicker()
  const { data: repos } = useRepositoryList()
  const { isPending, mutateAsync: add } = useMutation({
    mutationFn: (path: string) => app.addLocationByPath(path),
  })
  return {
    async addFromFolder() {
      // The picker opens in the folder that holds the first listed repository. Without one, or
      // before the list has loaded, it gets no default path.
      const beside = repos?.[0]?.path
      const path = await pick({ title: t('directoryPicker.addFolderTitle'), defaultPath: beside && parentPath(beside) })
      if (!path) return undefined
      // Wraps only what the back end refuses; an error from the picker passes through unchanged.
      const added = await add(path).catch((err: unknown) => {
        throw new AddFolderError(path, err)
      })
      return added.kind === 'repo' || added.kind === 'folder' ? { ...added, path } : undefined
    },
    isPending,
  }
}
