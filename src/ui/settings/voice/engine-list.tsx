/*
 * Lists the speech models as one group of radio buttons, where a person chooses, installs, updates
 * and removes them. EngineList decides which models get a row and hands the rows the same setup
 * object, which starts and cancels installs and reports their steps. Choosing only saves a
 * setting; the selected row comes back through the engine state. A row keeps for itself just the
 * picked Whisper size and whether the removal dialog is open. Qwen gets a disabled row with a
 * reason when the graphics processor can't run it.
 */
import { Gauge } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isQwenEngine } from '#ui/voice/engine/choose-engine.ts'
import { engineNames } from '#ui/voice/engine/engine-names.ts'
import { canDownload, modelEngines } from '#ui/voice/engine/model-copies.ts'
import { removeModel } from '#ui/voice/engine/model-installs.ts'
import { checkGpuAgain } from '#ui/voice/engine/model-status.ts'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { useVoiceSetup } from '#ui/voice/engine/use-voice-setup.ts'
import { voiceEngineKey } from '#ui/voice/engine/voice-settings.ts'
import { deleteWhisperModel, type WhisperSize } from '#ui/voice/engine/whisper-setup.ts'
import { footerText } from './footer-text.ts'
import { modelLicenses } from './licenses.ts'
import styles from './voice.module.css'

/** The speech models: which one is used, and which are installed. */
export function EngineList({ engine }: { engine: VoiceEngineState }) {
  const t = useTranslation()
  // Given to the radio of each EngineRow, so the browser lets only one be checked. The row for an
  // unavailable Qwen has no name and stays out of the group.
  const name = useId()
  const setup = useVoiceSetup(engine)
  const { mutate } = useSetSetting()
  // Whisper, Parakeet and the Qwen models keep their status in different fields; 'ready' means
  // installed in each.
  const isInstalled = (choice: VoiceEngineChoice) =>
    (choice === 'whisper' ? engine.whisper : choice === 'parakeet' ? engine.parakeet : engine.qwen[choice]) === 'ready'
  // What can't be checked is never offered, and what can't run here has a reason to show.
  const runs = (choice: VoiceEngineChoice) =>
    choice === 'whisper' ||
    (choice === 'parakeet' ? engine.parakeet !== 'unsupported' : engine.adapter !== 'unsupported')
  // Whisper always comes first. Another model has to run here and be either downloadable or
  // installed: one that is 'ready' but can't be downloaded keeps its row, so that it can still be
  // removed.
  const choices: VoiceEngineChoice[] = [
    'whisper',
    ...modelEngines.filter((each) => runs(each) && (canDownload(each) || isInstalled(each))),
  ]
  // Asks about the download of this one model only. runs drops just 'unsupported', so with
  // 'gpu-unresponsive' the extra row can stand beside ordinary Qwen rows.
  const isQwenMissing =
    canDownload('qwen3-asr-1.7b') && (engine.adapter === 'unsupported' || engine.adapter === 'gpu-unresponsive')
  const footer = footerText(engine, t)
  return (
    <div role="radiogroup" aria-label={t('settings.voice.engineTitle')} className={styles.engines}>
      {choices.map((choice) => (
        <EngineRow
          key={choice}
          choice={choice}
          name={name}
          engine={engine}
          setup={setup}
          isInstalled={isInstalled(choice)}
          onChoose={() => mutate({ key: voiceEngineKey, value: JSON.stringify(choice) })}
        />
      ))}
      {isQwenMissing && <UnavailableQwen engine={engine} />}
      {footer && <p className={styles.muted}>{footer}</p>}
    </div>
  )
}

interface EngineRowProps {
  choice: VoiceEngineChoice
  name: string
  engine: VoiceEngineState
  setup: ReturnType<typeof useVoiceSetup>
  isInstalled: boolean
  onChoose: () => void
}

/**
 * The main button follows the state: Cancel during a step, Remove when the wanted model is
 * installed and has no update, otherwise Install or Update. The size picker and the hardware check
 * belong to Whisper and disappear during a step.
 */
function EngineRow({ choice, name, engine, setup, isInstalled, onChoose }: EngineRowProps) {
  const t = useTranslation()
  const id = useId()
  const row = useRef<HTMLDivElement>(null)
  const [isRemoving, setRemoving] = useState(false)
  const installedSize = engine.whisperModel?.size as WhisperSize | undefined
  // Null until a size is picked here or the hardware check hands one to setSize. It isn't saved as
  // a setting; it counts once the install starts.
  const [size, setSize] = useState<WhisperSize | null>(null)
  // The pick goes before the installed size. Null, shown as 'auto', hands the install no size at
  // all.
  const wantedSize = size ?? installedSize ?? null
  const step = setup.stepOf(choice)
  // With Whisper installed in one size and another one picked, the row turns from Remove to
  // Install and shows that download's size.
  const isOther = choice === 'whisper' && isInstalled && wantedSize !== installedSize
  // Applies to the selected row only, as qwenUpdateBytes is one value for the engine and not one
  // per model.
  const update = isQwenEngine(choice) && engine.qwenUpdateBytes !== null && engine.selected === choice
  const label = engineNames[choice]
  // The dialog closes at once without waiting for the deletion. The row loses its badge when the
  // engine state says so, and a failure goes to the log.
  const remove = () => {
    const work = choice === 'whisper' ? deleteWhisperModel() : removeModel(choice)
    logFailure('removing a speech model', work)
    setRemoving(false)
  }
  // Passes whether there is a step and not the step itself, so that new percentages don't set off
  // the focus effect. The array must keep its length, since it becomes the effect's dependency
  // list.
  useReturnedFocus(row, [isInstalled, step !== null])
  // Undefined when the wanted model is already installed, which leaves the size out of the help
  // text.
  const download = isInstalled && !isOther ? undefined : setup.sizeOf(choice, wantedSize ?? undefined)
  return (
    <div ref={row} data-row={choice} className={styles.engine}>
      <input
        type="radio"
        id={id}
        name={name}
        checked={engine.selected === choice}
        onChange={onChoose}
        aria-describedby={`${id}-help`}
      />
      <span className={styles.names}>
        <label htmlFor={id}>
          {label}
          {engine.selected === choice && !engine.chosen && (
            <Badge size="compact">{t('settings.voice.recommendedBadge')}</Badge>
          )}
          {isInstalled && (
            <Badge size="compact" variant="success">
              {t('settings.voice.qualityInstalled')}
            </Badge>
          )}
        </label>
        <small id={`${id}-help`}>
          {t(`settings.voice.about.${isQwenEngine(choice) ? 'qwen' : choice}`)}
          {download && ` ${t('chat.voice.setup.size', { size: download })}.`}
        </small>
      </span>
      <span className={styles.actions}>
        {choice === 'whisper' && !step && (
          <Select
            value={wantedSize ?? 'auto'}
            onValueChange={(next) => setSize(next === 'auto' ? null : (next as WhisperSize))}
          >
            <SelectTrigger aria-label={t('settings.voice.quality')}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {!installedSize && <SelectItem value="auto">{t('settings.voice.quality.auto')}</SelectItem>}
              {whisperModels.map((model) => (
                <SelectItem key={model.size} value={model.size}>
                  {t(`settings.voice.quality.${model.size}`)}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
        {step ? (
          <Button size="sm" onClick={() => setup.cancel(choice)}>
            {t('common.cancel')}
          </Button>
        ) : isInstalled && !isOther && !update ? (
          <Button size="sm" onClick={() => setRemoving(true)}>
            {t('settings.voice.remove')}
          </Button>
        ) : (
          <Button size="sm" onClick={() => void setup.install(choice, wantedSize)}>
            {t(update ? 'settings.voice.update' : 'settings.voice.install')}
          </Button>
        )}
        {choice === 'whisper' && !step && (
          <IconButton label={t('settings.voice.checkHardware')} onClick={() => setup.checkHardware(setSize)}>
            <Gauge aria-hidden />
          </IconButton>
        )}
        <LicenseMenu choice={choice} />
      </span>
      {step && (
        <span className={styles.progress}>
          <span role="status">{t(`chat.voice.setup.${step.phase}`)}</span>
          {step.percent !== null && (
            <span>{t('settings.voice.modelDownloadPercent', { percent: Math.round(step.percent) })}</span>
          )}
          <ProgressBar tone="info" percent={step.percent ?? 0} label={t(`chat.voice.setup.${step.phase}`)} />
        </span>
      )}
      <ConfirmDialog
        open={isRemoving}
        destructive
        title={t('settings.voice.whisperRemoveConfirmTitle', { model: label })}
        description={t('settings.voice.whisperRemoveConfirmMessage')}
        confirmLabel={t('settings.voice.whisperRemove')}
        cancelLabel={t('common.cancel')}
        onConfirm={remove}
        onClose={() => setRemoving(false)}
      />
    </div>
  )
}

/** An install changes the buttons of a row. The keyboard stays in it. */
function useReturnedFocus(row: React.RefObject<HTMLElement | null>, changes: readonly unknown[]): void {
  // Remembers where the focus was last noted. A focused button that is taken off the page loses
  // its focus to the body without a focusin, so this stays true and tells the second effect that
  // the keyboard was in this row.
  const wasInside = useRef(false)
  useEffect(() => {
    const { current: element } = row
    const note = () => (wasInside.current = element?.contains(document.activeElement) ?? false)
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [row])
  useEffect(() => {
    const { activeElement } = document
    // Steps in only when the focus fell to the body. A person who has moved on to another element
    // keeps their place.
    if (!wasInside.current || (activeElement && activeElement !== document.body)) return
    // Takes the first button that can be used, as the one pressed may be gone: once an install is
    // under way, that is Cancel.
    row.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus()
    // oxlint-disable-next-line react/exhaustive-deps -- only what changes the buttons counts
  }, changes)
}

function LicenseMenu({ choice }: { choice: VoiceEngineChoice }) {
  const t = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm" variant="ghost" aria-label={t('settings.voice.licensesFor', { model: engineNames[choice] })}>
          {t('settings.voice.licenses')}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {modelLicenses[choice].map(({ name, address }) => (
          <DropdownMenuItem key={address} asChild>
            <a href={address} target="_blank" rel="noreferrer">
              {name}
            </a>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Says why Qwen can't run here. A graphics processor that was only busy can be asked again. */
function UnavailableQwen({ engine }: { engine: VoiceEngineState }) {
  const t = useTranslation()
  // The row appears because of engine.adapter, but its reason and the retry button go by the
  // status of this one model.
  const isSilent = engine.qwen['qwen3-asr-1.7b'] === 'gpu-unresponsive'
  return (
    <div className={styles.engine}>
      <input type="radio" disabled aria-label={t('settings.voice.qwenUnavailableName')} />
      <span className={styles.names}>
        <span>{t('settings.voice.qwenUnavailableName')}</span>
        <small>{t(isSilent ? 'settings.voice.engineGpuUnresponsive' : 'settings.voice.qwenUnavailable')}</small>
      </span>
      {isSilent && (
        <span className={styles.actions}>
          {engine.adapterRechecking && <span role="status">{t('settings.voice.engineGpuChecking')}</span>}
          <Button size="sm" variant="outline" onClick={() => void checkGpuAgain()}>
            {t('settings.voice.engineRetryCheck')}
          </Button>
        </span>
      )}
    </div>
  )
}
