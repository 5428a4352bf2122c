/*
 * Gathers what the setup screens show about the engines (sizes, states, running downloads) and
 * gives them the actions to install, cancel and check. Progress comes from page values that the
 * install modules write, so it doesn't depend on the component that started an install. An install
 * ends in one of two ways: success stores the engine as the chosen one, and failure shows a toast
 * that can start the same install again. Whisper reports its end through callbacks, the other
 * engines through an outcome.
 */
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { VoiceSetupState } from '../dictation/engine-offers.ts'
import type { DownloadFailure } from '#ui/voice/models/download-files.ts'
import { isQwenEngine, preferredQwenEngine } from './choose-engine.ts'
import { VoiceWorkerError } from './engine-client.ts'
import { engineNames, formatModelSize } from './engine-names.ts'
import { useGpuProfile, useSaveGpuProfile } from './gpu-profile.ts'
import { bytesOf, canDownload, newestCopy } from './model-copies.ts'
import {
  cancelModelInstall,
  installParakeetModel,
  installQwenModel,
  modelDownloads,
  type ModelDownload,
} from './model-installs.ts'
import type { VoiceEngineState } from './use-voice-engine.ts'
import { voiceEngineKey } from './voice-settings.ts'
import {
  cancelWhisperSetup,
  checkWhisperHardware,
  installWhisperModel,
  suggestWhisperSize,
  whisperSetup,
  type WhisperSize,
} from './whisper-setup.ts'

/**
 * The record type demands a text for each reason, so a new `DownloadFailure` doesn't compile until
 * it has one here.
 */
const failureTexts: Record<DownloadFailure, PlainMessageKey> = {
  unreachable: 'chat.voice.setup.unreachable',
  'no-space': 'chat.voice.setup.noSpace',
  'wrong-content': 'chat.voice.setup.wrongContent',
  'unsupported-variant': 'chat.voice.setup.failedBody',
}

/** The message for a failed install, which says what to do about it. */
export const installFailureText = (error: Error): PlainMessageKey =>
  error instanceof VoiceWorkerError && error.reason ? failureTexts[error.reason] : 'chat.voice.setup.failedBody'

export interface SetupStep {
  phase: 'checking' | 'downloading' | 'initializing'
  percent: number | null
}

/**
 * Only a running download counts as a step. In any other phase, a failed one included, there is
 * nothing to show.
 */
const stepOf = (download: ModelDownload): SetupStep | null =>
  download.phase === 'downloading' ? { phase: 'downloading', percent: download.percent } : null

/** The engines that can be installed for dictation, with the actions for it. */
export function useVoiceSetup(engine: VoiceEngineState) {
  const t = useTranslation()
  const profile = useGpuProfile()
  const saveProfile = useSaveGpuProfile()
  const { mutate } = useSetSetting()
  const setup = usePageValue(whisperSetup)
  const [qwen, parakeet] = [usePageValue(modelDownloads.qwen), usePageValue(modelDownloads.parakeet)]
  const suited = preferredQwenEngine(engine.adapter)
  // Anything but `q4f16` counts as `q4` here, even while the graphics processor is still being
  // checked, so sizes can be shown from the start and may change once the answer is in.
  const variant = engine.adapter === 'q4f16' ? 'q4f16' : 'q4'

  // Whisper's size depends on the measured profile: without one it is undefined, and so it is for
  // a model that has no size listed for the profile's `dtype`. The other engines always get a
  // text, which is why `state` can assert theirs.
  function sizeOf(choice: VoiceEngineChoice, size?: WhisperSize): string | undefined {
    if (choice !== 'whisper') return formatModelSize(bytesOf(newestCopy(choice, variant)), t.locale)
    if (!profile) return undefined
    // Without an explicit size, the one suggested for this profile is used.
    const model = whisperModels.find((each) => each.size === (size ?? suggestWhisperSize(profile)))
    const bytes = model?.bytes[profile.dtype]
    return bytes ? formatModelSize(bytes, t.locale) : undefined
  }
  const whisperSize = sizeOf('whisper')
  const state: VoiceSetupState = {
    gpuAdapter: engine.adapter,
    sizes: {
      parakeet: sizeOf('parakeet')!,
      [suited]: sizeOf(suited)!,
      ...(whisperSize && { whisper: whisperSize }),
    },
    parakeet: {
      applies: canDownload('parakeet'),
      status: engine.parakeet,
      download: stepOf(parakeet),
      busy: false,
    },
    qwen: {
      available: canDownload(suited),
      statuses: engine.qwen,
      download:
        qwen.phase === 'downloading' && qwen.model !== 'parakeet'
          ? { phase: qwen.phase, percent: qwen.percent, model: qwen.model }
          : null,
      busy: false,
      suited,
    },
    whisper: {
      setup: setup?.phase === 'error' ? null : setup,
      installedModel: engine.whisperModel?.modelId ?? null,
      unreadable: engine.whisper === 'unreadable',
      automatic: !profile,
    },
  }

  /** After an install, the new engine becomes the chosen one. */
  const finish = (choice: VoiceEngineChoice) => {
    // The setting is stored as JSON, so `whisper` is written with its quotation marks.
    mutate({ key: voiceEngineKey, value: JSON.stringify(choice) })
    toast.success({ id: 'voice-install', title: t('chat.voice.setup.done') })
  }
  // Shares its toast id with the success message, and `install` dismisses that id first, so an old
  // failure doesn't stay beside a new attempt.
  const fail = (choice: VoiceEngineChoice, error: Error, retry: () => void) =>
    toast.error({
      id: 'voice-install',
      title: t('chat.voice.setup.failed', { engine: engineNames[choice] }),
      message: t(installFailureText(error)),
      actions: [{ label: t('agent.retry'), effect: 'in-place', onClick: retry }],
    })

  async function install(choice: VoiceEngineChoice, size: WhisperSize | null = null): Promise<void> {
    toast.dismiss('voice-install')
    // Retrying repeats the whole install with the same engine and size, and can itself fail and
    // offer another retry.
    const retry = () => void install(choice, size)
    if (choice === 'whisper') {
      // A missing profile is passed on as `null`, together with the function that saves one.
      await installWhisperModel(
        size,
        profile ?? null,
        saveProfile,
        () => finish(choice),
        (error) => fail(choice, error, retry),
      )
      return
    }
    // An outcome other than `installed` or `failed` ends without a message.
    const outcome = await (choice === 'parakeet' ? installParakeetModel() : installQwenModel(choice))
    if (outcome === 'installed') finish(choice)
    // Read from the page value, not from `qwen` or `parakeet` above: those hold what was current
    // when the component rendered, before this install had failed.
    const download = modelDownloads[isQwenEngine(choice) ? 'qwen' : 'parakeet'].read()
    if (outcome === 'failed' && download.phase === 'error') fail(choice, download.error, retry)
  }

  return {
    state,
    sizeOf,
    /** The running step of an engine's setup; null when none runs. */
    stepOf(this: void, choice: VoiceEngineChoice): SetupStep | null {
      if (choice !== 'whisper') {
        const download = isQwenEngine(choice) ? qwen : parakeet
        // Both Qwen models share one download value, so its `model` has to match. While one of
        // them downloads, the other has no step.
        return 'model' in download && download.model === choice ? stepOf(download) : null
      }
      // A setup that ended in an error is no running step, so it gives `null`, as it does in
      // `state`.
      return setup && setup.phase !== 'error' ? { phase: setup.phase, percent: setup.percent } : null
    },
    install,
    /** Finds out which size of Whisper suits this computer. It downloads the smallest one for that. */
    checkHardware: (onChecked: (size: WhisperSize) => void) =>
      void checkWhisperHardware(
        saveProfile,
        (measured) => onChecked(suggestWhisperSize(measured)),
        (error) =>
          toast.error({
            id: 'voice-install',
            title: t('settings.voice.check.failed'),
            message: t(installFailureText(error)),
          }),
      ),
    // Whisper's setup is a single one, so its cancel needs no argument; the other installs are
    // cancelled by engine.
    cancel: (choice: VoiceEngineChoice) => (choice === 'whisper' ? cancelWhisperSetup() : cancelModelInstall(choice)),
  }
}
