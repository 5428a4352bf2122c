import { isRecord } from '#common/json/read.ts'

/**
 * The names under which usage is recorded. The back end drops a page's event whose name is missing here without an
 * error, so whoever records a new event adds its name first. The order means nothing.
 */
export const telemetryEventNames = [
  'appStarted',
  'appShutdown',
  'userSignedIn',
  'userSignedOut',
  'repoAdded',
  'repoTrustChanged',
  'repoCommandRun',
  'projectCreated',
  'projectUpdated',
  'projectDeleted',
  'taskLaunched',
  'taskLaunchUiTiming',
  'taskRenamed',
  'taskDeleted',
  'taskNamingResolved',
  'taskGroupsChanged',
  'taskResourceAdded',
  'taskResourceRemoved',
  'taskSharingUsed',
  'taskViewChanged',
  'sessionTerminated',
  'sessionAccountMoved',
  'agentPermissionDecision',
  'terminalPromptDeliveryFailed',
  'terminalStartFailed',
  'workspaceToolCalled',
  'branchSyncApplied',
  'importDialogOpened',
  'importCounted',
  'importFinished',
  'remoteAccessToggled',
  'remoteAccessDeviceRevoked',
  'remoteEnvironmentWizardSettled',
  'remoteEnvironmentWindowUiLoaded',
  'remoteEnvironmentWindowUiSummary',
  'remoteEnvironmentDisconnected',
  'profileOpened',
  'profileDeleted',
  'onboardingStepTaken',
  'helpOpened',
  'feedbackSubmitted',
  'paletteCommandRun',
  'actionFired',
  'actionEdited',
  'fileOpened',
  'agentGraphViewChanged',
  'agentGraphInteraction',
  'customAgentServerChanged',
] as const

export type UsageEventName = (typeof telemetryEventNames)[number]

type PlainValue = string | number | boolean | null
export type UsageEventData = Record<string, PlainValue | PlainValue[] | Record<string, PlainValue>>

export type TrackUsage = (event: UsageEventName, data: UsageEventData) => void

/**
 * Hears what people do, without what they wrote. Services get `undefined` where nobody collects that, and call it as
 * `telemetry?.track(…)`, so that they build no event in vain.
 */
export interface Telemetry {
  track: TrackUsage
}

const names: ReadonlySet<unknown> = new Set(telemetryEventNames)

export const isUsageEventName = (name: unknown): name is UsageEventName => names.has(name)

const longestList = 50

/**
 * Reduces the fields that a page sent to what may leave the machine: plain values, short lists of them and sets of
 * timings.
 */
export function cleanUsageData(data: unknown): UsageEventData {
  if (!isRecord(data)) return {}
  const fields = Object.entries(data).filter((field): field is [string, UsageEventData[string]] =>
    isFieldValue(field[1]),
  )
  return Object.fromEntries(fields)
}

function isFieldValue(value: unknown): boolean {
  if (Array.isArray(value)) return value.length <= longestList && value.every(isPlainValue)
  if (isRecord(value)) return Object.values(value).every(Number.isFinite)
  return isPlainValue(value)
}

const isPlainValue = (value: unknown) =>
  value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)
