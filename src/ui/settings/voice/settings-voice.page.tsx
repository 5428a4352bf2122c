/*
 * Lays out the voice settings page as five sections: engine, check, dictation, vocabulary and
 * read-aloud. The engine state is read once here and handed to the engine list, the check panel
 * and the vocabulary; the other parts get no engine prop. The ids given to section are those that
 * settings-voice.sections.ts declares, so a renamed id has to change in both places.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useVoiceEngine } from '#ui/voice/engine/use-voice-engine.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { CheckPanel } from './check-panel.tsx'
import { DevicePicker } from './device-picker.tsx'
import { DictationLanguage, StopBehavior } from './dictation-settings.tsx'
import { EngineList } from './engine-list.tsx'
import { ReadAloudVoices } from './read-aloud-voices.tsx'
import { VocabularyReview } from './vocabulary-review.tsx'

export default function VoiceSettingsPage() {
  const section = useSettingsSections()
  // One call for the whole page, so the three parts that take it render from the same state.
  const engine = useVoiceEngine()
  return (
    <>
      <SettingsSection {...section('voice-engine')}>
        <SettingAnchor settingId="voice.models">
          <EngineList engine={engine} />
        </SettingAnchor>
      </SettingsSection>
      <SettingsSection {...section('voice-check')}>
        <DevicePicker kind="audioinput" />
        <DevicePicker kind="audiooutput" />
        <CheckPanel engine={engine} />
      </SettingsSection>
      <SettingsSection {...section('voice-dictation')}>
        <DictationLanguage />
        <StopBehavior />
      </SettingsSection>
      <SettingsSection {...section('voice-vocabulary')}>
        <VocabularyReview dictating={engine.dictating} />
      </SettingsSection>
      <SettingsSection {...section('voice-read-aloud')}>
        <ReadAloudVoices />
      </SettingsSection>
    </>
  )
}
