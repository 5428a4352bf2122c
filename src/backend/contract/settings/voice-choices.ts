import { isRecord } from '#common/json/read.ts'

/**
 * How a dictation ends: its text waits in the prompt, or is sent at once. In hands-free mode the words appear while the
 * person speaks, and a spoken "send" sends them.
 */
export const stopBehaviors = ['insert', 'send', 'hands-free'] as const
export type StopBehavior = (typeof stopBehaviors)[number]

/** A microphone or a speaker. By its label it is found again when its id has changed. */
export interface DeviceChoice {
  id: string
  label: string
}

export const isDeviceChoice = (value: unknown): value is DeviceChoice =>
  isRecord(value) && typeof value.id === 'string' && value.id !== '' && typeof value.label === 'string'
