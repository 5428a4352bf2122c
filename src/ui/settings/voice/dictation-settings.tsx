/*
 * Draws two dictation settings, the language spoken and the way a dictation stops. Both read the
 * current value from a hook and save a new one as JSON text under its key, with no copy of their
 * own. Choosing a way to stop also prepares the speech detector that goes with it.
 */
import { useId, useMemo } from 'react'
import { stopBehaviors } from '#contract/settings/voice-choices.ts'
import { settings } from '#contract/settings/values.ts'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { fieldLabelId, SettingField } from '#ui/components/settings/setting-field.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { warmLiveSpeechDetector } from '#ui/voice/capture/live-detector.ts'
import { warmRecordedSpeechDetector } from '#ui/voice/capture/speech-gate.ts'
import { prepareSpeechDetector } from '#ui/voice/engine/runtime-assets.ts'
import { stopBehaviorKey, useDictationLanguage, useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

/** What the recognizers were taught. Some know only a part of it. */
const spokenLanguages =
  'af ar be bg bn bs ca cs cy da de el en es et fa fi fil fr gl gu he hi hr hu hy id is it ja ka kk km kn ko lt lv mk ml mr ms mt my nb ne nl pa pl pt ro ru sk sl sq sr sv sw ta te th tr uk ur vi yue zh'.split(
    ' ',
  )

export function DictationLanguage() {
  const t = useTranslation()
  const id = useId()
  const { key, labelKey, descriptionKey } = settings['voice.dictation-language']
  const language = useDictationLanguage()
  const { mutate } = useSetSetting()
  // Names are sorted as the interface language sorts them, so the order changes with the locale.
  // The 'auto' item stands outside this list and stays on top.
  const languages = useMemo(() => {
    const names = new Intl.DisplayNames(t.locale, { type: 'language' })
    // A saved language that isn't in the list is added, or the Select would have no item for it.
    // With 'eo' saved, known is ['eo'] and Esperanto joins the others; 'auto' and an unset
    // language add nothing.
    const known = language && language !== 'auto' && !spokenLanguages.includes(language) ? [language] : []
    return [...spokenLanguages, ...known]
      .map((code) => ({ code, name: names.of(code) ?? code }))
      .toSorted((one, other) => one.name.localeCompare(other.name, t.locale))
  }, [t.locale, language])
  return (
    <SettingAnchor settingId="voice.dictation-language">
      <SettingField label={t(labelKey)} help={t(descriptionKey)} htmlFor={id} settingKey={key}>
        <Select value={language ?? 'auto'} onValueChange={(next) => mutate({ key, value: JSON.stringify(next) })}>
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="auto">{t('settings.voice.languageAuto')}</SelectItem>
            {languages.map(({ code, name }) => (
              <SelectItem key={code} value={code}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
    </SettingAnchor>
  )
}

/**
 * Each option is given the same name from useId, so that the radios form one group which no other
 * group on the page shares.
 */
export function StopBehavior() {
  const t = useTranslation()
  const id = useId()
  const chosen = useStopBehavior()
  const { mutate } = useSetSetting()
  return (
    <SettingAnchor settingId="voice.stop-behavior">
      <SettingField label={t('settings.voice.stopTitle')} htmlFor={id} settingKey={stopBehaviorKey} layout="stack">
        <RadioGroup id={id} layout="row" aria-labelledby={fieldLabelId(id)}>
          {stopBehaviors.map((behavior) => (
            <RadioOption
              key={behavior}
              name={id}
              title={t(`settings.voice.stop.${behavior}`)}
              description={t(`settings.voice.stop.${behavior}Help`)}
              checked={behavior === chosen}
              onChange={() => {
                mutate({ key: stopBehaviorKey, value: JSON.stringify(behavior) })
                // The first words would have to wait for it.
                const warm = behavior === 'hands-free' ? warmLiveSpeechDetector : warmRecordedSpeechDetector
                // The detector's assets have to be prepared before it can warm up, hence the
                // order. Nobody waits for it: the choice has been sent off before, and a failure
                // here doesn't undo it.
                logFailure('warming the speech detector', prepareSpeechDetector().then(warm))
              }}
            />
          ))}
        </RadioGroup>
      </SettingField>
    </SettingAnchor>
  )
}
