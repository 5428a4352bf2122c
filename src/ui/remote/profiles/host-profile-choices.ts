/*
 * Asks the bridge, for each given connection, which profiles of its host this window's profile
 * could take over. The answers are put in a map by the connection's id. Nothing is asked until the
 * window's profile is known and some host offers a profile.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostChoice } from '#contract/desktop-channels/profiles.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { remoteQueryKeys } from '#ui/work/machines/remote-keys.ts'

/** The profiles of hosts that this window's profile could go on with. */
export interface HostProfileChoices {
  /** The profile of this window. */
  profile: { id: string; name: string } | null
  /**
   * A connection whose read failed or gave nothing has no entry.
   */
  byConfigId: ReadonlyMap<string, HostChoice>
}

export function useHostProfileChoices(configs: readonly Pick<ConnectionConfig, 'id'>[]): HostProfileChoices {
  const state = useHostProfilesState()
  const read = getHostBridge()?.profiles?.hostChoice
  const profile = state?.entries.find(({ id }) => id === state.current) ?? null
  const offered = state?.hostProfiles.filter(({ profiles }) => profiles.length > 0) ?? []
  const ids = configs.map(({ id }) => id)
  // The offered profiles are part of the key, so a change in them asks again.
  const { data } = useQuery({
    queryKey: remoteQueryKeys.profileChoices(ids, profile?.serverId, offered),
    enabled: read !== undefined && profile !== null && offered.length > 0 && ids.length > 0,
    async queryFn() {
      // With `Promise.all`, one failing host would lose the answers of the others.
      const answers = await Promise.allSettled(ids.map(async (id) => read!(id)))
      // The answers keep the order of `ids`, so the index finds the connection again even after a
      // failed one.
      return answers.flatMap((answer, index) =>
        answer.status === 'fulfilled' && answer.value ? [{ configId: ids[index]!, choice: answer.value }] : [],
      )
    },
  })
  const byConfigId = useMemo(() => new Map(data?.map(({ configId, choice }) => [configId, choice])), [data])
  return { profile, byConfigId }
}
