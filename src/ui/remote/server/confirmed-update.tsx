/*
 * Runs a server update behind a check of what it would stop. A request first reads the restart
 * cost, then either starts the mutation at once or keeps the request until the dialog is
 * confirmed. The caller has to render the returned dialog, or a request that needs consent goes no
 * further.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { useUpdateServer, type ServerUpdateRequest } from '../data/actions.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { toStopsContent, UpdateServerDialog, type UpdateStopsContent } from './server-dialogs.tsx'

/**
 * Nothing is kept between requests, since the work on a server may have changed a moment later.
 */
const restartCostQuery = (config: ConnectionConfig) => ({
  queryKey: ['server-restart-cost', config.id],
  // Null stands for a cost that can't be told; toStopsContent makes 'unknown' of it, so the person
  // is asked.
  queryFn: async () => (await getRemoteBridge()?.getRestartCost?.(config)) ?? null,
  staleTime: 0,
  gcTime: 0,
})

interface Asked {
  request: ServerUpdateRequest
  content: UpdateStopsContent | null
}

/** Updates a host's server, and asks first when that stops something, or puts an older build over a newer one. */
export function useConfirmedServerUpdate() {
  const queryClient = useQueryClient()
  const update = useUpdateServer()
  const [isChecking, setChecking] = useState(false)
  const [asked, setAsked] = useState<Asked>()
  // A ref changes at once, whereas state waits for the next render; a second press in between
  // would otherwise start a second check.
  const isBusy = useRef(false)

  async function request(config: ConnectionConfig, { replaceWithThisBuild = false } = {}): Promise<void> {
    if (isBusy.current || update.isPending || asked) return
    isBusy.current = true
    setChecking(true)
    try {
      const content = toStopsContent(await queryClient.fetchQuery(restartCostQuery(config)))
      const next = { config, ...(replaceWithThisBuild && { replaceWithThisBuild }) }
      // Replacing the build is asked about even when nothing would stop.
      if (content || replaceWithThisBuild) setAsked({ request: next, content })
      else update.mutate(next)
    } finally {
      isBusy.current = false
      setChecking(false)
    }
  }

  return {
    request,
    isChecking,
    isUpdating: update.isPending,
    isError: update.isError,
    error: update.error,
    dialog: asked && (
      <UpdateServerDialog
        open
        configName={asked.request.config.name}
        content={asked.content}
        replace={asked.request.replaceWithThisBuild === true}
        onClose={() => setAsked(undefined)}
        onConfirm={() => {
          setAsked(undefined)
          update.mutate(asked.request)
        }}
      />
    ),
  }
}
