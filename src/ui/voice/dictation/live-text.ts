import { createPartialWindow } from '#ui/voice/capture/partial-window.ts'
import { recordedSpeechGate } from '#ui/voice/capture/speech-gate.ts'
import type { SpokenText, VoiceRequest } from '#ui/voice/engine/engine-client.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { Samples } from '#ui/voice/workers/messages.ts'

/** When live text takes longer than this, no more is made: the recognizer needs its time for the final text. */
const maxPartialMs = 800

interface LiveTextOptions {
  transcribe: (audio: Samples) => VoiceRequest<SpokenText>
  show: (text: string) => void
}

/** Shows the text of a sentence while it is being spoken, by transcribing again and again what was said of it so far. */
export interface LiveText {
  /** Somebody begins to speak. */
  begin(): void
  /** They have spoken for long enough that it is no noise. */
  confirm(): void
  hear(samples: Samples): void
  /** The sentence is over, or was none. */
  end(): void
}

export function createLiveText({ transcribe, show }: LiveTextOptions): LiveText {
  const frames = createPartialWindow(recordedSpeechGate.preSpeechPadMs, speechSampleRate)
  let request: VoiceRequest<SpokenText> | undefined
  let isSpeech = false
  let isFastEnough = true

  function transcribeSoFar(audio: Samples): void {
    const own = transcribe(audio)
    request = own
    own.result
      .then(({ text, elapsedMs }) => {
        isFastEnough = elapsedMs <= maxPartialMs
        if (request === own) show(text)
      })
      .catch(() => {})
      .finally(() => {
        if (request === own) request = undefined
      })
  }

  return {
    begin: () => frames.open(),
    confirm: () => void (isSpeech = true),
    hear(samples) {
      const audio = frames.pushFrame(samples, isSpeech && !request && isFastEnough)
      if (audio) transcribeSoFar(audio)
    },
    end() {
      isSpeech = false
      frames.close()
      request?.cancel()
      request = undefined
    },
  }
}
