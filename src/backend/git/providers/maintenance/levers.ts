// Settings that Orvane turns on, each with a marker that holds what was there before. All of it needs the marker lock.
import { isRecord, parseJson } from '#common/json/read.ts'
import type { MaintainedRepository } from './maintained-repository.ts'
import { appliedKey, pendingKey } from '#backend/git/records/qm-keys.ts'

export interface RecordedSetting {
  configKey: string
  markerKey: string
}

interface Lever extends RecordedSetting {
  pendingKey: string
}

const leverValue = 'true'
/** A marker is `unset`, or `was:` and the value, since an empty value is a value too. */
const hadNoValue = 'unset'
const hadValue = 'was:'

const lever = (configKey: string, name: string): Lever => ({
  configKey,
  markerKey: appliedKey(name),
  pendingKey: pendingKey(name),
})

export const levers = {
  untrackedCache: lever('core.untrackedCache', 'untrackedCache'),
  fsmonitor: lever('core.fsmonitor', 'fsmonitor'),
  manyFiles: lever('feature.manyFiles', 'manyFiles'),
  skipHash: lever('index.skipHash', 'skipHash'),
}

/** The marker's text for the setting as it is now. */
export async function describePrior(repo: MaintainedRepository, { configKey }: RecordedSetting): Promise<string> {
  const value = await repo.getLocalConfig(configKey)
  return value === undefined ? hadNoValue : hadValue + value
}

export async function applyLever(repo: MaintainedRepository, applied: Lever): Promise<void> {
  // Applied twice, the marker must still hold the person's value and not ours.
  const prior = (await repo.readMarker(applied.markerKey)) ?? (await describePrior(repo, applied))
  await repo.writeMarker(applied.pendingKey, JSON.stringify({ value: leverValue, prior }))
  await repo.setLocalConfig(applied.configKey, leverValue)
  await repo.writeMarker(applied.markerKey, prior)
  await repo.writeMarker(applied.pendingKey, undefined)
}

/** False without a marker: the setting is the person's. */
export async function restoreSetting(repo: MaintainedRepository, setting: RecordedSetting): Promise<boolean> {
  const prior = await repo.readMarker(setting.markerKey)
  if (prior === undefined) return false
  if (prior.startsWith(hadValue)) await repo.setLocalConfig(setting.configKey, prior.slice(hadValue.length))
  else await repo.unsetLocalConfig(setting.configKey)
  await repo.writeMarker(setting.markerKey, undefined)
  return true
}

/** Finishes a change that stopped after the configuration was written, and discards one that stopped before. */
export async function reconcilePendingConfigChangesUnlocked(repo: MaintainedRepository): Promise<void> {
  for (const { configKey, markerKey, pendingKey } of Object.values(levers)) {
    const text = await repo.readMarker(pendingKey)
    if (text === undefined) continue
    const pending = parseJson(text)
    if (
      isRecord(pending) &&
      pending.value === leverValue &&
      typeof pending.prior === 'string' &&
      (await repo.readMarker(markerKey)) === undefined &&
      (await repo.getLocalConfig(configKey)) === leverValue
    )
      await repo.writeMarker(markerKey, pending.prior)
    await repo.writeMarker(pendingKey, undefined)
  }
}
