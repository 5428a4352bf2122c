import { finiteNumberOf, isRecord, parseJson } from '#common/json/read.ts'
import { guidedOnboardingKey } from '#common/onboarding/guided-onboarding.ts'

/** What a person has already been shown, so that no other machine of theirs shows it again. */
export interface WelcomeState {
  /** Milliseconds; absent until the welcome was finished. */
  welcomedAt?: number
  /** The guides that were dismissed, and at which revision of theirs. */
  guideSuppressions: Record<string, GuideSuppression>
  toolbarSetupHidden?: true
}

export interface GuideSuppression {
  /** Milliseconds. */
  at: number
  revision: number
}

export interface SettingRow {
  key: string
  value: string
}

export const welcomedAtKey = 'onboarding.welcomedAt'
/**
 * The setting with a record `{ status, at, appVersion, revision, count }` of each guide that was shown, by guide id.
 */
export const seenGuidesKey = 'onboarding.seenGuides'
/** Explains the list of issues and pull requests that wait for the person. */
export const todoGuideId = 'todo'
export const toolbarSetupHiddenKey = 'onboarding.toolbarSetupHidden'
/** The steps of the setup that are done, and were told of: a list of their names. */
export const completedSetupStepsKey = 'onboarding.completedSteps'
/** Milliseconds. */
export const setupCompletedAtKey = 'onboarding.setupCompletedAt'

/** The settings that belong to the person at this computer, whichever machine a window shows. */
export const onboardingKeys: readonly string[] = [
  guidedOnboardingKey,
  welcomedAtKey,
  seenGuidesKey,
  toolbarSetupHiddenKey,
  completedSetupStepsKey,
  setupCompletedAtKey,
]

export function readWelcomeState(rows: readonly SettingRow[]): WelcomeState {
  return rows.reduce((state, row) => mergeWelcomeStates(state, readRow(row)), { guideSuppressions: {} })
}

function readRow({ key, value }: SettingRow): WelcomeState {
  const stored = typeof value === 'string' ? parseJson(value) : undefined
  const state: WelcomeState = { guideSuppressions: {} }
  if (key === welcomedAtKey && isTime(stored)) state.welcomedAt = stored
  if (key === toolbarSetupHiddenKey && stored === true) state.toolbarSetupHidden = true
  if (key === seenGuidesKey && isRecord(stored)) {
    state.guideSuppressions = Object.fromEntries(
      Object.entries(stored).flatMap(([guide, entry]) => {
        const suppression = readSuppression(entry)
        return suppression ? [[guide, suppression]] : []
      }),
    )
  }
  return state
}

/** The first welcome counts, and the latest revision of each guide that was dismissed. */
function mergeWelcomeStates(a: WelcomeState, b: WelcomeState): WelcomeState {
  const welcomedAt = Math.min(a.welcomedAt ?? Infinity, b.welcomedAt ?? Infinity)
  const guideSuppressions = new Map(Object.entries(a.guideSuppressions))
  for (const [guide, suppression] of Object.entries(b.guideSuppressions)) {
    if ((guideSuppressions.get(guide)?.revision ?? -1) < suppression.revision) guideSuppressions.set(guide, suppression)
  }
  return {
    ...(welcomedAt !== Infinity && { welcomedAt }),
    guideSuppressions: Object.fromEntries(guideSuppressions),
    ...((a.toolbarSetupHidden || b.toolbarSetupHidden) && { toolbarSetupHidden: true }),
  }
}

/** The rows with the state merged in; rows that have nothing to do with it stay as they are. */
export function writeWelcomeState(rows: readonly SettingRow[], addition: WelcomeState): SettingRow[] {
  const merged = mergeWelcomeStates(readWelcomeState(rows), addition)
  let written = [...rows]
  if (merged.welcomedAt !== undefined) written = withRow(written, welcomedAtKey, merged.welcomedAt)
  if (merged.toolbarSetupHidden) written = withRow(written, toolbarSetupHiddenKey, true)

  const stored = parseJson(rows.find(({ key }) => key === seenGuidesKey)?.value ?? '')
  const seen = new Map(Object.entries(isRecord(stored) ? stored : {}))
  const news = Object.entries(merged.guideSuppressions).filter(
    ([guide, { revision }]) => (readSuppression(seen.get(guide))?.revision ?? -1) < revision,
  )
  if (news.length === 0) return written
  for (const [guide, { at, revision }] of news) {
    seen.set(guide, { status: 'seen', at, appVersion: '', revision, count: 1 })
  }
  return withRow(written, seenGuidesKey, Object.fromEntries(seen))
}

function readSuppression(entry: unknown): GuideSuppression | undefined {
  if (!isRecord(entry) || (entry.status !== 'seen' && entry.status !== 'dismissed')) return undefined
  const revision = finiteNumberOf(entry.revision)
  return isTime(entry.at) && revision !== undefined ? { at: entry.at, revision } : undefined
}

function isTime(value: unknown): value is number {
  return finiteNumberOf(value) !== undefined && (value as number) > 0
}

function withRow(rows: SettingRow[], key: string, value: unknown): SettingRow[] {
  const row = { key, value: JSON.stringify(value) }
  const index = rows.findIndex((old) => old.key === key)
  return index === -1 ? [...rows, row] : rows.with(index, row)
}
