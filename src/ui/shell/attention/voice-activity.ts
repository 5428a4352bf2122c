import type { Translator } from '#contract/messages/translator.ts'

/** Dictation that runs somewhere in the window. */
export interface DictationRegistration {
  phase: 'transcribing' | 'recording' | undefined
  /** Where the text goes, as people call it. */
  target: string | undefined
  stop(reason: 'follow-setting' | 'keep-draft'): void
  isOnScreen(): boolean
}

export interface ReadAloudActivity {
  /** What is being read, in a few words. */
  status: string
  stop(): void
}

/** What the window hears and says. */
export interface VoiceActivity {
  useDictation(): DictationRegistration | undefined
  useReadAloud(): ReadAloudActivity | undefined
}

/** What takes the middle of the top bar while it lasts. */
export interface CommandCenterTakeover {
  kind: 'recording' | 'transcribing' | 'reading'
  /** Names the control that stops it. */
  label: string
  status: string
  stop?: () => void
}

export function commandCenterTakeover(
  dictation: DictationRegistration | undefined,
  reading: ReadAloudActivity | undefined,
  t: Translator,
): CommandCenterTakeover | undefined {
  if (dictation) {
    const { phase, target } = dictation
    if (!phase) return undefined
    if (phase === 'transcribing') {
      const text = t('chat.voice.transcribing')
      return { kind: phase, label: text, status: text }
    }
    return {
      kind: 'recording',
      label: target
        ? t('titleBar.commandCenter.stopDictationIn', { target })
        : t('titleBar.commandCenter.stopDictation'),
      status: t('titleBar.commandCenter.listening'),
      stop: () => dictation.stop(dictation.isOnScreen() ? 'follow-setting' : 'keep-draft'),
    }
  }
  if (!reading) return undefined
  return { kind: 'reading', label: t('chat.message.stopReading'), status: reading.status, stop: () => reading.stop() }
}
