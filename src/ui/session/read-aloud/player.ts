import { toast } from '#ui/components/toasts/toast.tsx'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { ReadAloudRequest, SpokenReply } from './read-aloud-engine.ts'
import { nowReading } from '#ui/voice/read-aloud/now-reading.ts'
import { listSentences } from './reading-list.ts'
import {
  createSpeechSynthesisEngine,
  type ReadingSegment,
  type VoiceOptions,
} from '#ui/voice/read-aloud/speech-engine.ts'
import { showSpokenPassage } from './spoken-passage.ts'
import { NoSystemVoiceError, noVoiceText } from '#ui/voice/read-aloud/system-speaker.ts'

const { store: engine } = createSpeechSynthesisEngine()
let list: { sessionId: string; segments: ReadingSegment[] } | undefined

engine.reading.subscribe(() => {
  const reading = engine.reading.read()
  nowReading.set(
    reading && {
      sessionId: reading.owner.sessionId,
      isHeard: reading.isHeard,
      stop: () => readAloudPlayer.stop(),
    },
  )
  showSpokenPassage(reading)
})

/** Reads agents' replies aloud, for one session at a time. */
export const readAloudPlayer = {
  /** The segment that is being read; null when there is none. */
  getState: engine.reading.read,
  read({ anchor, queue, startOffset }: ReadAloudRequest, options: VoiceOptions): void {
    const segments = queue.flatMap((reply, index) => listSentences(reply, index === 0 ? startOffset : 0))
    list = { sessionId: anchor.sessionId, segments }
    engine.start(anchor, segments, options, tellFailure)
  },
  /** Reads a reply after those of the same session, or at once when another session is being read. */
  add(sessionId: string, reply: SpokenReply, options: VoiceOptions): void {
    if (engine.reading.read()?.owner.sessionId === sessionId && list?.sessionId === sessionId) {
      list.segments.push(...listSentences(reply))
    } else {
      this.read({ anchor: { sessionId, messageId: reply.messageId }, queue: [reply] }, options)
    }
  },
  stop: () => engine.stop(),
}

/** Shows why nothing is read aloud, and what to do about it. */
export function tellFailure(error: Error): void {
  pageLog('voice', 'reading aloud failed', { err: error }, 'warn')
  toast.error({
    id: 'read-aloud',
    title: translate('chat.readAloud.failed'),
    message: translate(error instanceof NoSystemVoiceError ? noVoiceText() : 'chat.readAloud.failedBody'),
  })
}
