import { whisperModels } from '#contract/voice-models/whisper.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { VoiceEngine, VoiceSetupState } from '#ui/session/composer/dictation/engine-offers.ts'
import { engineNames, formatModelSize } from './engine-names.ts'
import { useGpuProfile, useSaveGpuProfile } from './gpu-profile.ts'
import type { VoiceEngineState } from './use-voice-engine.ts'
import {
  cancelWhisperSetup,
  installWhisperModel,
  suggestWhisperSize,
  whisperSetup,
  type WhisperSize,
} from './whisper-setup.ts'

/** What can be installed for dictation, and how to do it. */
export function useVoiceSetup(engine: VoiceEngineState) {
  const t = useTranslation()
  const profile = useGpuProfile()
  const saveProfile = useSaveGpuProfile()
  const setup = usePageValue(whisperSetup)
  const suggested = profile && suggestWhisperSize(profile)
  const bytes = profile && whisperModels.find(({ size }) => size === suggested)?.bytes[profile.dtype]
  const state: VoiceSetupState = {
    gpuAdapter: engine.adapter,
    sizes: bytes ? { whisper: formatModelSize(bytes, t.locale) } : {},
    parakeet: { applies: false, status: engine.parakeet, download: null, busy: false },
    qwen: { available: false, statuses: engine.qwen, download: null, busy: false, suited: null },
    whisper: {
      setup: setup?.phase === 'error' ? null : setup,
      installedModel: engine.whisperModel?.modelId ?? null,
      unreadable: engine.whisper === 'unreadable',
      automatic: !profile,
    },
  }

  const tellFailure = (name: VoiceEngine, retry: () => void) =>
    toast.error({
      id: 'voice-install',
      title: t('chat.voice.setup.failed', { engine: engineNames[name as keyof typeof engineNames] }),
      message: t('chat.voice.setup.failedBody'),
      actions: [{ label: t('agent.retry'), effect: 'in-place', onClick: retry }],
    })
  function installWhisper(size: WhisperSize | null = null): void {
    toast.dismiss('voice-install')
    void installWhisperModel(
      size,
      profile ?? null,
      saveProfile,
      () => toast.success({ id: 'voice-install', title: t('chat.voice.setup.done') }),
      () => tellFailure('whisper', () => installWhisper(size)),
    )
  }
  return { state, installWhisper, cancelWhisper: cancelWhisperSetup }
}
