import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { RepoCommandsAnswer } from '#common/agents/capabilities.ts'
import type { AvailableCommand } from '#common/session/acp.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { KnownCommands } from './session-commands.ts'

/** The commands, or null when the agent couldn't be asked. */
const knownFrom = ({ commands, resolved }: RepoCommandsAnswer) => (resolved ? commands : null)

/** The known slash commands of an agent in a folder; null until the agent was asked there. */
export function useRepoAdapterCommands(adapterId: string | undefined, cwd: string | undefined) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.repoAdapterCommands(adapterId ?? '', cwd ?? ''),
    async queryFn({ signal }): Promise<readonly AvailableCommand[] | null> {
      return knownFrom(await withAbortSignal(agent, { signal }).getRepoCommands(adapterId!, cwd!))
    },
    enabled: Boolean(adapterId && cwd),
    staleTime: Infinity,
  })
}

/**
 * Whether an agent's commands are read again for each list that opens: Codex's change with files that Orvane doesn't
 * watch.
 */
const asksAgain = (adapterId: string | undefined) => adapterId === 'codex'

/**
 * A reason to ask an agent for its commands in one folder: the composer was shown, or somebody opened the list in it.
 */
interface Demand {
  key: string
  under?: Demand
  at: number
}

/** An open list requests the commands with each key that is typed. Requests within this time count as one. */
export const listOpenMs = 5000

interface Probe {
  adapterId: string
  cwd: string
  /** The composer was shown; nobody has opened the list yet. */
  mount: boolean
  demand: Demand
}

export interface ProbeFacts {
  /** The known commands: undefined while they are read, null when the agent was never asked. */
  known: readonly AvailableCommand[] | null | undefined
  wanted: Demand | undefined
  consumed: Demand | undefined
  probing: boolean
  revalidate: boolean
}

export function decideProbe({ known, wanted, consumed, probing, revalidate }: ProbeFacts) {
  const isNew = wanted !== undefined && wanted !== consumed
  const isDue = isNew && !probing && known !== undefined && (known === null || revalidate)
  return { isDue, pending: !known && (probing || (isNew && (isDue || known === undefined))) }
}

export interface RepoCommands extends KnownCommands {
  /** The known commands are being read for the first time. */
  reading: boolean
  request: () => void
}

/** The slash commands of an agent in a folder. With `onDemand` the agent is asked only when somebody opens the list. */
export function useRepoCommands(
  adapterId: string | undefined,
  cwd: string | undefined,
  { onDemand = false }: { onDemand?: boolean } = {},
): RepoCommands {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const { data: known, isLoading: reading } = useRepoAdapterCommands(adapterId, cwd)
  const key = adapterId && cwd ? `${adapterId}\0${cwd}` : undefined
  const mount = useMemo<Demand | undefined>(() => (key === undefined ? undefined : { key, at: 0 }), [key])
  const [asked, ask] = useState<Demand>()

  const {
    mutate: probe,
    variables: last,
    isPending,
  } = useMutation({
    mutationFn: (variables: Probe) => agent.refreshRepoCommands(variables.adapterId, variables.cwd),
    onSuccess: (answer, variables) =>
      queryClient.setQueryData(queryKeys.repoAdapterCommands(variables.adapterId, variables.cwd), knownFrom(answer)),
    // After a failure there are no commands to offer, and nothing to tell.
    onError() {},
  })
  const explicit = asked && asked.under === mount ? asked : undefined
  const wanted = explicit ?? (onDemand ? undefined : mount)
  const { isDue, pending } = decideProbe({
    known: key === undefined ? null : known,
    wanted,
    consumed: last?.demand,
    probing: isPending && last?.adapterId === adapterId && last?.cwd === cwd,
    revalidate: explicit !== undefined && asksAgain(adapterId),
  })
  useEffect(() => {
    if (isDue && wanted && adapterId && cwd) probe({ adapterId, cwd, mount: wanted === mount, demand: wanted })
  }, [isDue, wanted, mount, adapterId, cwd, probe])

  const isKnown = Array.isArray(known)
  const request = useCallback(() => {
    if (!mount || (isKnown && !asksAgain(adapterId))) return
    const at = performance.now()
    ask((before) =>
      before?.under === mount && at - before.at < listOpenMs ? before : { key: mount.key, under: mount, at },
    )
  }, [mount, isKnown, adapterId])
  return { commands: known ?? undefined, pending, reading, request }
}
