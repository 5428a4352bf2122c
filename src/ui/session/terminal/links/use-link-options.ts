/*
 * Gathers what the links of a terminal need from settings, the back end and the page. The task's
 * resources become the map of issue links, and questions about files go to the back end through a
 * cache that outlives the component.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFileOpener } from '#ui/session/transcript/rows/content/files/open-file.ts'
import { usePlainClickLinks } from '../settings/terminal-plain-click-setting.ts'
import type { TerminalSessionViewProps } from '../terminal-view-props.ts'
import { buildIssueLinkMap } from './issue-links.ts'
import { createPathProbeCache } from './path-probes.ts'
import type { TerminalLinkOptions } from './terminal-links.ts'
import { usePlainClickTip } from './use-plain-click-tip.ts'

/** The link options for a terminal, by the task, folder and repository that it belongs to. */
export function useTerminalLinkOptions({
  cwd,
  repoId,
  taskId,
}: Pick<TerminalSessionViewProps, 'cwd' | 'repoId' | 'taskId'>): TerminalLinkOptions {
  const t = useTranslation()
  const { app } = useBackendClient()
  const plainClick = usePlainClickLinks()
  // Without a task, `skipToken` keeps the query from running, so nothing is fetched.
  const { data: resources } = useQuery({
    queryKey: queryKeys.taskResources(taskId ?? ''),
    queryFn: taskId ? () => app.listTaskResources(taskId) : skipToken,
  })
  const issues = useMemo(() => buildIssueLinkMap(resources, repoId ?? null), [resources, repoId])
  // The folder is the key of the cache, because the same relative path means another file in
  // another folder. Terminals in the same folder share their answers, and a new `cwd` gets a probe
  // of its own.
  const probe = useMemo(
    () => createPathProbeCache(cwd ?? '', async (paths) => app.statPaths([...paths], cwd)),
    [app, cwd],
  )
  const openFile = useFileOpener()
  return {
    plainClick,
    hint: plainClick ? t('terminal.link.open') : t('terminal.link.openWith', { mod: modifierKeyLabel }),
    openFile: (file, click) => void openFile(file, click),
    probe,
    issues,
    onFollow: usePlainClickTip(),
  }
}
