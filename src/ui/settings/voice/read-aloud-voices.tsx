/*
 * Lets a person set the engine, the voice and the speed for reading aloud. ReadAloudVoices shows
 * the system's voices, or the install row for Kokoro with its voices once they are ready. What
 * Kokoro has installed comes from the shared kokoroStatus, so the install row and the voice list
 * change together. Both kinds of voice go through VoiceList, which saves a choice under the key it
 * is given and plays samples. Choices are saved through useSetSetting and read back with
 * useVoiceOptions.
 */
import { Play, Square } from 'lucide-react'
import { useEffect, useId, useMemo, useState } from 'react'
import { kokoroVoiceIds, type KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SegmentedChoice } from '#ui/components/settings/choices.tsx'
import { ButtonRow, SettingField } from '#ui/components/settings/setting-field.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatModelSize } from '#ui/voice/engine/engine-names.ts'
import { installFailureText } from '#ui/voice/engine/use-voice-setup.ts'
import { kokoroBytes } from '#ui/voice/models/kokoro/kokoro-files.ts'
import {
  cancelKokoroInstall,
  installKokoro,
  kokoroStatus,
  refreshKokoro,
  removeKokoro,
} from '#ui/voice/read-aloud/kokoro-install.ts'
import { listSystemVoices, noVoiceText } from '#ui/voice/read-aloud/system-speaker.ts'
import { useVoiceOptions } from '#ui/session/read-aloud/use-read-aloud-engine.ts'
import { useVoiceSample } from './use-voice-sample.ts'
import styles from './voice.module.css'

/**
 * A saved rate outside these steps is added to the menu: with 1.1 saved it offers 0.75, 1, 1.1,
 * 1.25 and so on. The Set keeps a rate such as 1.25 from appearing twice.
 */
const rates = [0.75, 1, 1.25, 1.5, 1.75, 2] as const

/** Which voice reads to the person, and how fast. */
export function ReadAloudVoices() {
  const t = useTranslation()
  const [engineId, rateId] = [useId(), useId()]
  const { engine, rate } = useVoiceOptions()
  // Values are saved as JSON text. The engine's name needs JSON.stringify for its quotes, while
  // the Select's string for a rate, such as '1.25', is already a JSON number.
  const { mutate } = useSetSetting()
  const { state } = usePageValue(kokoroStatus)
  // Looks once per mount at what is installed. Until the status has a state, KokoroInstall draws
  // nothing.
  useEffect(() => logFailure('looking for Kokoro', refreshKokoro()), [])
  return (
    <>
      <SettingField label={t('settings.voice.readAloud.engine')} htmlFor={engineId} settingKey="readAloud.engine">
        <SegmentedChoice
          id={engineId}
          ariaLabel={t('settings.voice.readAloud.engine')}
          value={engine}
          options={[
            { value: 'system', label: t('settings.voice.readAloud.system') },
            { value: 'kokoro', label: 'Kokoro' },
          ]}
          onChange={(next) => mutate({ key: 'readAloud.engine', value: JSON.stringify(next) })}
        />
      </SettingField>
      {engine === 'kokoro' && <KokoroInstall />}
      {engine === 'kokoro' ? state === 'ready' && <KokoroVoices /> : <SystemVoices />}
      <SettingField label={t('settings.voice.readAloud.rate')} htmlFor={rateId} settingKey="readAloud.rate">
        <Select value={`${rate}`} onValueChange={(next) => mutate({ key: 'readAloud.rate', value: next })}>
          <SelectTrigger id={rateId}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {[...new Set([...rates, rate])]
              .toSorted((one, other) => one - other)
              .map((each) => (
                <SelectItem key={each} value={`${each}`}>
                  {each.toLocaleString(t.locale)}×
                </SelectItem>
              ))}
          </SelectContent>
        </Select>
      </SettingField>
    </>
  )
}

function KokoroInstall() {
  const t = useTranslation()
  const { state, percent, voices } = usePageValue(kokoroStatus)
  const { kokoroVoiceId } = useVoiceOptions()
  if (state === undefined) return null
  if (state === 'unsupported') return <p className={styles.muted}>{t('settings.voice.readAloud.kokoroUnsupported')}</p>
  // Hands itself to the toast as the retry, so each failed attempt offers the same one again. It
  // asks for all of kokoroVoiceIds, not only the chosen voice.
  const install = () =>
    void installKokoro(kokoroVoiceIds, (error) =>
      toast.error({
        id: 'kokoro-install',
        title: t('chat.voice.setup.failed', { engine: 'Kokoro' }),
        message: t(installFailureText(error)),
        actions: [{ label: t('agent.retry'), effect: 'in-place', onClick: install }],
      }),
    )
  // 'ready' doesn't yet promise the chosen voice. If its id isn't among the installed voices, the
  // button offers Install in place of Remove. A download in progress goes before both and shows
  // Cancel.
  const isWhole = state === 'ready' && voices.includes(kokoroVoiceId)
  return (
    <ButtonRow
      label={t('settings.voice.readAloud.kokoroModel')}
      help={t('settings.voice.readAloud.kokoroHelp', {
        size: formatModelSize(kokoroBytes('fp32', kokoroVoiceIds), t.locale),
      })}
    >
      {percent !== null ? (
        <>
          <ProgressBar
            tone="info"
            percent={percent}
            label={t('chat.voice.setup.downloading')}
            className={styles.download!}
          />
          <span>{t('settings.voice.modelDownloadPercent', { percent: Math.round(percent) })}</span>
          <Button size="sm" onClick={cancelKokoroInstall}>
            {t('common.cancel')}
          </Button>
        </>
      ) : isWhole ? (
        <Button size="sm" onClick={() => logFailure('removing Kokoro', removeKokoro())}>
          {t('settings.voice.remove')}
        </Button>
      ) : (
        <Button size="sm" onClick={install}>
          {t('settings.voice.install')}
        </Button>
      )}
    </ButtonRow>
  )
}

/** The first letter of an id is the accent, the second the gender. */
function describeKokoroVoice(id: KokoroVoiceId, locale: string): string {
  // 'bf_emma' splits into 'bf' and 'emma' and gives 'Emma · British English' in an English
  // interface. An 'a' in front means American, anything else British. An id needs a name after the
  // underscore, or name[0] has no letter to raise.
  const [kind, name = ''] = id.split('_')
  const accent = new Intl.DisplayNames(locale, { type: 'language' }).of(kind!.startsWith('a') ? 'en-US' : 'en-GB')
  return `${name[0]!.toUpperCase()}${name.slice(1)} · ${accent}`
}

/**
 * Offers just the voices that are installed. The ids given to VoiceList come from that list, which
 * is why toSample can cast them back to KokoroVoiceId.
 */
function KokoroVoices() {
  const t = useTranslation()
  const { kokoroVoiceId } = useVoiceOptions()
  const { voices } = usePageValue(kokoroStatus)
  return (
    <VoiceList
      settingKey="readAloud.kokoroVoice"
      chosen={kokoroVoiceId}
      voices={voices.map((id) => ({ id, name: describeKokoroVoice(id, t.locale) }))}
      toSample={(id) => ({ kokoroVoiceId: id as KokoroVoiceId })}
    />
  )
}

/** Some systems have thousands, so they are shown a language at a time. */
function SystemVoices() {
  const t = useTranslation()
  const id = useId()
  // Undefined while the voices are being fetched, which draws nothing; an empty list means there
  // are none and shows a text instead.
  const [voices, setVoices] = useState<readonly SpeechSynthesisVoice[]>()
  useEffect(() => void listSystemVoices().then(setVoices), [])
  const { systemVoiceId } = useVoiceOptions()
  const [picked, setPicked] = useState<string>()
  // Regions and either separator fall together: 'en-US', 'en_GB' and 'EN' all give 'en'.
  const languageOf = ({ lang }: SpeechSynthesisVoice) => lang.toLowerCase().split(/[-_]/)[0]!
  const languages = useMemo(() => {
    const names = new Intl.DisplayNames(t.locale, { type: 'language' })
    // The codes come from the system's voices, and Intl.DisplayNames throws a RangeError for one
    // that isn't well formed. Without the catch a single odd voice would take down the whole list.
    const nameOf = (code: string) => {
      try {
        return names.of(code) ?? code
      } catch {
        return code
      }
    }
    return [...new Set(voices?.map(languageOf))]
      .map((code) => ({ code, name: nameOf(code) }))
      .toSorted((one, other) => one.name.localeCompare(other.name, t.locale))
  }, [voices, t.locale])
  if (!voices) return null
  if (voices.length === 0) {
    return <p className={styles.muted}>{t(noVoiceText())}</p>
  }
  // Undefined when no voice is saved or the saved one isn't among the voices found; the language
  // is then chosen without it.
  const current = voices.find(({ voiceURI }) => voiceURI === systemVoiceId)
  const own = languages.find(({ code }) => code === t.locale.split('-')[0])
  // First the language picked here, then that of the chosen voice, then the interface's, then the
  // first by name. With 'de-AT' as locale and no voice chosen, 'de' opens if there is a German
  // voice. There is at least one voice at this point, so languages[0] exists. Picking a language
  // saves nothing; only picking a voice does.
  const language = picked ?? (current && languageOf(current)) ?? (own ?? languages[0]!).code
  return (
    <>
      <SettingField label={t('settings.voice.readAloud.language')} htmlFor={id} settingKey="readAloud.voice">
        <Select value={language} onValueChange={setPicked}>
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {languages.map(({ code, name }) => (
              <SelectItem key={code} value={code}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
      <VoiceList
        key={language}
        settingKey="readAloud.voice"
        chosen={systemVoiceId}
        voices={voices
          .filter((voice) => languageOf(voice) === language)
          .map(({ voiceURI, name }) => ({ id: voiceURI, name }))}
        toSample={(voiceURI) => ({ systemVoiceId: voiceURI })}
      />
    </>
  )
}

interface VoiceListProps {
  settingKey: string
  chosen: string | null
  voices: readonly { id: string; name: string }[]
  /**
   * Turns a voice's id into the options that play() takes, so the list needn't know which engine
   * the voice belongs to.
   */
  toSample: (id: string) => Parameters<ReturnType<typeof useVoiceSample>['play']>[0]
}

/**
 * Bounds the rows drawn and decides whether there is a search field. With 120 matches the first 50
 * are drawn, and the line below counts the other 70.
 */
const shownAtOnce = 50

function VoiceList({ settingKey, chosen, voices, toSample }: VoiceListProps) {
  const t = useTranslation()
  const name = useId()
  // Starts empty again for each language, as SystemVoices gives the list the language as its key
  // and so mounts it anew.
  const [search, setSearch] = useState('')
  const { mutate } = useSetSetting()
  const sample = useVoiceSample('preview')
  // Ignores case and outer blanks. The search field depends on voices and not on this result, so
  // it stays when few are found.
  const found = voices.filter((voice) => voice.name.toLowerCase().includes(search.trim().toLowerCase()))
  return (
    <div className={styles.voices}>
      {voices.length > shownAtOnce && (
        <Input
          type="search"
          aria-label={t('settings.voice.readAloud.search')}
          placeholder={t('settings.voice.readAloud.search')}
          value={search}
          onChange={({ currentTarget }) => setSearch(currentTarget.value)}
        />
      )}
      <div role="radiogroup" aria-label={t('settings.voice.readAloud.voice')} className={styles.voiceList}>
        {found.slice(0, shownAtOnce).map((voice) => {
          const isPlaying = sample.voice === voice.id
          return (
            <div key={voice.id} className={styles.voice}>
              <label>
                <input
                  type="radio"
                  name={name}
                  checked={voice.id === chosen}
                  onChange={() => mutate({ key: settingKey, value: JSON.stringify(voice.id) })}
                />
                {voice.name}
              </label>
              <IconButton
                label={t(isPlaying ? 'settings.voice.check.stopReply' : 'settings.voice.readAloud.preview', {
                  name: voice.name,
                })}
                aria-pressed={isPlaying}
                onClick={() => (isPlaying ? sample.stop() : sample.play(toSample(voice.id)))}
              >
                {isPlaying ? <Square aria-hidden /> : <Play aria-hidden />}
              </IconButton>
            </div>
          )
        })}
      </div>
      {found.length > shownAtOnce && (
        <p className={styles.muted}>{t('settings.voice.readAloud.more', { count: found.length - shownAtOnce })}</p>
      )}
    </div>
  )
}
