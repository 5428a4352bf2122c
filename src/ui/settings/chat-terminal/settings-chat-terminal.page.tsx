/*
 * Lays out the settings page for the chat, the transcript and the terminal as four titled
 * sections. `useSettingsSections` supplies the props of each section by its id, while most rows
 * find their own value through a `settingId`. The two switches at the end have hooks of their own
 * for reading and writing, so they are small components that wrap a plain `SwitchRow` in an
 * anchor. The terminal font is read once here and feeds both the preview and the placeholders.
 */
import { autoscrollModes, transcriptWidths } from '#contract/settings/choices.ts'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  usePlainClickLinks,
  useSetPlainClickLinks,
} from '#ui/session/terminal/settings/terminal-plain-click-setting.ts'
import {
  useSetTerminalRichInput,
  useTerminalRichInput,
} from '#ui/session/terminal/settings/terminal-rich-input-setting.ts'
import { useTerminalFont } from '#ui/session/terminal/settings/use-terminal-font.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingChoice, SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { SettingText } from '../frame/setting-text.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { ModePointer } from './mode-pointer.tsx'
import { SendKeyControl } from './send-key.tsx'
import { TerminalFontPreview } from './terminal-font-preview.tsx'
import { TranscriptWidthPicture } from './transcript-width-picture.tsx'

export default function ChatTerminalSettingsPage() {
  const t = useTranslation()
  // The ids given to `section` are those that this page's sections entry declares: 'chat',
  // 'ask-orvane-closing', 'transcript' and 'terminal'. Renaming one means changing both places.
  const section = useSettingsSections()
  // The size and line height shown as placeholders are the same values that the preview is drawn
  // with, so an empty field still names the number behind the picture.
  const font = useTerminalFont()
  return (
    <>
      <SettingsSection {...section('chat')}>
        <SendKeyControl />
        <ModePointer />
      </SettingsSection>
      <SettingsSection {...section('ask-orvane-closing')}>
        <SettingSwitch settingId="ask-orvane.close-on-outside" />
      </SettingsSection>
      <SettingsSection {...section('transcript')}>
        <SettingChoice
          settingId="transcript.width"
          as="pictures"
          fallback="narrow"
          options={transcriptWidths.map((value) => ({
            value,
            label: t(`settings.transcript.width.${value}`),
            preview: <TranscriptWidthPicture width={value} />,
          }))}
        />
        <SettingChoice
          settingId="transcript.autoscroll"
          as="select"
          fallback="end"
          options={autoscrollModes.map((value) => ({ value, label: t(`settings.transcript.autoscroll.${value}`) }))}
        />
        <SettingSwitch settingId="transcript.remember-position" />
      </SettingsSection>
      <SettingsSection {...section('terminal')}>
        <TerminalFontPreview fontFamily={font.family} fontSize={font.size} lineHeight={font.lineHeight} />
        <SettingText settingId="terminal.font-family" placeholder={t('settings.font.default')} />
        <SettingText settingId="terminal.font-size" placeholder={String(font.size)} />
        <SettingText settingId="terminal.line-height" placeholder={String(font.lineHeight)} />
        <RichInputSwitch />
        <PlainClickSwitch />
      </SettingsSection>
    </>
  )
}

/**
 * Here the value comes from a terminal hook instead of a `settingId` lookup, so the row has to
 * bring its own `SettingAnchor`; `SwitchRow` itself is given no setting id.
 */
function RichInputSwitch() {
  const t = useTranslation()
  const set = useSetTerminalRichInput()
  return (
    <SettingAnchor settingId="terminal.rich-input">
      <SwitchRow
        checked={useTerminalRichInput()}
        onCheckedChange={set}
        label={t('settings.terminal.richInput.label')}
        description={t('settings.terminal.richInput.help')}
      />
    </SettingAnchor>
  )
}

/**
 * Built like `RichInputSwitch`, with one difference: its help text names the modifier key, which
 * is filled in from `modifierKeyLabel` so that the translations needn't spell it out for each
 * platform.
 */
function PlainClickSwitch() {
  const t = useTranslation()
  const set = useSetPlainClickLinks()
  return (
    <SettingAnchor settingId="terminal.plain-click-links">
      <SwitchRow
        checked={usePlainClickLinks()}
        onCheckedChange={set}
        label={t('settings.terminal.plainClickLinks.label')}
        description={t('settings.terminal.plainClickLinks.help', { mod: modifierKeyLabel })}
      />
    </SettingAnchor>
  )
}
