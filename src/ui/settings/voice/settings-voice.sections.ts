/*
 * Declares the sections of the voice settings page by id and translation key. The page looks them
 * up by these ids, and only the engine and vocabulary sections carry a description.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'voice-engine', titleKey: 'settings.voice.engineTitle', descriptionKey: 'settings.voice.modelGroupHelp' },
    { id: 'voice-check', titleKey: 'settings.section.voiceCheck' },
    { id: 'voice-dictation', titleKey: 'settings.section.voiceDictation' },
    {
      id: 'voice-vocabulary',
      titleKey: 'settings.section.voiceVocabulary',
      descriptionKey: 'settings.voice.vocabulary.help',
    },
    { id: 'voice-read-aloud', titleKey: 'settings.section.voiceReadAloud' },
  ],
} satisfies SettingsPageEntry
