import type { VoiceModelRecord } from '#common/records/speech-model.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { getWhisperRecordStore } from './whisper-record.ts'

export interface WhisperModelState {
  /** The installed model; null when there is none, missing until that is known. */
  model?: VoiceModelRecord | null
  unreadable: boolean
}

/** Waiting times before a record that couldn't be read is read again. The last one repeats. */
const retryMs = [2000, 10_000, 60_000]

const state = createPageValue<WhisperModelState>({ unreadable: false })
let lastRead = 0
let failures = 0
let retry: ReturnType<typeof setTimeout> | undefined
let isWatching = false

async function read(): Promise<void> {
  const own = ++lastRead
  clearTimeout(retry)
  const readOnce = async () => getWhisperRecordStore().get()
  try {
    const model = await readOnce().catch(readOnce)
    if (own !== lastRead) return
    failures = 0
    const before = state.read()
    if (!before.unreadable && JSON.stringify(before.model) === JSON.stringify(model)) return
    state.set({ model, unreadable: false })
  } catch {
    if (own !== lastRead) return
    state.set({ model: null, unreadable: true })
    retry = setTimeout(() => void read(), retryMs[Math.min(failures++, retryMs.length - 1)])
  }
}

function watch(): void {
  if (isWatching) return
  isWatching = true
  queueMicrotask(() => void read())
  // Another tab may have installed or removed the model.
  window.addEventListener('focus', () => void read())
  getHostBridge()?.voiceRuntime?.onActiveModelChanged?.(() => void read())
}

export const whisperModel = {
  read: state.read,
  /** Reads the record again. */
  refresh: read,
  subscribe(listener: () => void): () => void {
    watch()
    return state.subscribe(listener)
  },
}

/** The Whisper model that is installed here. */
export const useWhisperModel = (): WhisperModelState => usePageValue(whisperModel)
