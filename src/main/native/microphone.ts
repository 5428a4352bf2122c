import type { Shell } from '#platform/shell.ts'
import type { NativeChannels } from './channels.ts'

/** What the system lets pages hear, and where the person changes that. */
export function createMicrophoneChannels({ microphone }: Pick<Shell, 'microphone'>): NativeChannels {
  if (!microphone) return {}
  const { status, openSettings } = microphone
  return {
    ...(status && { 'native:microphone:status': () => status() }),
    'native:microphone:open-settings': () => openSettings(),
  }
}
