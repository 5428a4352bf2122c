/*
 * Shows the folders that the person trusts and lets them add or remove one. The list is read
 * through a cached query, while the hook turns both changes into calls that end in a toast and a
 * boolean. The component draws from that hook alone and takes new paths from the directory picker.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { FolderPlus, ShieldCheck, Trash2 } from 'lucide-react'
import { errorMessage } from '#common/text/error-message.ts'
import {
  closestTrustedFolder,
  coversHomeFolder,
  isRootFolder,
  trustedFolderRefusal,
} from '#common/repositories/trust-rules.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FailedRead } from '#ui/settings/frame/failed-read.tsx'
import styles from '../repositories.module.css'

/**
 * With an infinite stale time the list never counts as old by age alone: a component that mounts
 * later gets the cached one, until the key is invalidated or a refetch is asked for.
 */
const trustedFoldersQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.trustedFolders(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTrustedFolders(),
    staleTime: Infinity,
  })

export interface TrustedFolderSettings {
  /**
   * Undefined until a read has succeeded; an empty array means that the list was read and holds
   * nothing.
   */
  folders: readonly { path: string }[] | undefined
  /** Why they could not be read. */
  error: Error | null
  /** Reads them again. */
  retry: () => Promise<unknown>
  /** Each answers whether it worked, and tells the person. */
  add: (folder: string) => Promise<boolean>
  /**
   * True also when the folder stays trusted through one around it: the removal itself worked, and
   * only the toast differs.
   */
  remove: (folder: string) => Promise<boolean>
}

/**
 * Both changes catch what their backend calls throw, so a caller may leave the promise alone, as
 * the list does with `void remove(path)`.
 */
export function useTrustedFolderSettings(): TrustedFolderSettings {
  const t = useTranslation()
  const client = useBackendClient()
  // After a later read fails, `data` still holds the earlier folders beside `error`, so neither
  // one rules out the other.
  const { data: folders, error, refetch } = useQuery(trustedFoldersQuery(client))
  return {
    folders,
    error,
    retry: refetch,
    async add(folder) {
      try {
        // A root folder skips this check and goes on to the backend, whose 'root' refusal has its
        // own message below; otherwise it could get the one about the home folder. A failure to
        // read the home folder ends in the same catch, and nothing is added.
        if (!isRootFolder(folder) && coversHomeFolder(folder, await client.app.getHomeDirectory())) {
          toast.error({ title: t('repo.trustedFolders.refusedHome') })
          return false
        }
        await client.app.addTrustedFolder(folder)
        toast.success({ title: t('repo.trustedFolders.addedToast', { folder }) })
        return true
      } catch (err) {
        // Two refusals have a translated explanation; for other failures the text comes from the
        // error itself.
        const refusal = trustedFolderRefusal(err)
        const message =
          refusal === 'root'
            ? t('repo.trustedFolders.refusedRoot')
            : refusal === 'relative'
              ? t('repo.trustedFolders.refusedRelative')
              : errorMessage(err)
        toast.error({ title: t('repo.trustedFolders.addFailed', { folder }), message, cause: err })
        return false
      }
    },
    async remove(folder) {
      try {
        await client.app.removeTrustedFolder(folder)
        // `folders` is from the render that made this function, so the removed folder can still be
        // in it and has to be left out, or it could count as the one around itself. With /srv/code
        // and /srv/code/shop, removing the second leaves /srv/code, which the toast names as the
        // reason for the remaining trust. A list that is not read yet counts as empty.
        const around = closestTrustedFolder(folder, folders?.filter(({ path }) => path !== folder) ?? [])
        if (around) toast.info({ title: t('repo.trustedFolders.removedWithin', { folder, around: around.path }) })
        else toast.success({ title: t('repo.trustedFolders.removedToast', { folder }) })
        return true
      } catch (err) {
        toast.error({ title: t('repo.trustedFolders.removeFailed', { folder }), cause: err })
        return false
      }
    },
  }
}

/** Everything in these folders is trusted, also what comes there later. */
export function TrustedFolderList() {
  const t = useTranslation()
  const { pick } = useDirectoryPicker()
  const { folders, error, retry, add, remove } = useTrustedFolderSettings()
  // The error takes over only when there is no list at all; after a failed later read, the known
  // folders stay on screen.
  if (!folders && error) return <FailedRead error={error} retry={retry} />
  if (!folders) return <LoadingStatus label={t('common.loading')} />
  return (
    <>
      {folders.length === 0 ? (
        <p className={styles.empty}>{t('repo.trustedFolders.empty')}</p>
      ) : (
        <ul aria-label={t('repo.trustedFolders.title')} className={styles.rows}>
          {folders.map(({ path }) => (
            <li key={path} className={styles.row}>
              <span className={styles.opener}>
                <ShieldCheck aria-hidden className={iconClass('md')} />
                <span className={styles.name}>{path}</span>
              </span>
              <IconButton
                size="xs"
                label={t('repo.trustedFolders.removeAria', { folder: path })}
                onClick={() => void remove(path)}
              >
                <Trash2 aria-hidden />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <div>
        <Button
          size="sm"
          onClick={async () => {
            // Without a path from the picker nothing is added and no toast appears.
            const path = await pick({ title: t('repo.trustedFolders.add') })
            if (path) await add(path)
          }}
        >
          <FolderPlus aria-hidden />
          {t('repo.trustedFolders.add')}
        </Button>
      </div>
    </>
  )
}
