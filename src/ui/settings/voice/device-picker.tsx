/*
 * Lets a person choose the microphone or the speaker and saves the choice with the device's id and
 * label. The saved label keeps a device readable in the list while it is unplugged or while the
 * browser hides the names. Following the system is stored as no setting at all, so that choice
 * clears the key. useAudioDevices supplies the devices and tells whether their names are hidden,
 * and each render works out from both whether the chosen one is missing.
 */
import { useId } from 'react'
import { isDeviceChoice } from '#contract/settings/voice-choices.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAudioDevices } from '#ui/voice/capture/use-audio-devices.ts'
import { microphoneKey, speakerKey } from '#ui/voice/engine/voice-settings.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

const texts = {
  audioinput: {
    settingId: 'voice.microphone',
    key: microphoneKey,
    label: 'settings.voice.microphoneLabel',
    help: 'settings.voice.microphoneHelp',
  },
  audiooutput: {
    settingId: 'voice.read-aloud-speaker',
    key: speakerKey,
    label: 'settings.voice.readAloud.speakerLabel',
    help: 'settings.voice.readAloud.speakerHelp',
  },
} as const

const systemChoice = 'system'

/** A microphone or a speaker of this machine; without a choice, the one that the system uses. */
export function DevicePicker({ kind }: { kind: 'audioinput' | 'audiooutput' }) {
  const t = useTranslation()
  const id = useId()
  const { settingId, key, label, help } = texts[kind]
  const { value } = useSettingWithLocal(key)
  const { mutate: save } = useSetSetting()
  const { mutate: clear } = useClearSetting()
  const { devices, labelsHidden, supported, loaded, refresh } = useAudioDevices(kind)
  // A saved value of another shape counts as no choice, and the picker then shows the system's
  // device.
  const chosen = isDeviceChoice(value) ? value : null
  const shown = labelsHidden ? [] : devices
  // With hidden names shown is empty, and every() is true for an empty list, so the chosen device
  // gets an item of its own. Without one the Select would have no item for its value.
  const isMissing = chosen !== null && shown.every(({ deviceId }) => deviceId !== chosen.id)

  // An id that is neither a listed device nor 'system', such as that of the missing one, changes
  // nothing, so its saved label isn't lost.
  function choose(next: string): void {
    const device = devices.find(({ deviceId }) => deviceId === next)
    if (device) save({ key, value: JSON.stringify({ id: device.deviceId, label: device.label }) })
    else if (next === systemChoice) clear(key)
  }
  /** Browsers tell the names to whoever may listen. */
  async function onShowDevices(): Promise<void> {
    // Opened only for the permission that unlocks the names, also for speakers, and its tracks are
    // stopped at once to let go of the microphone. A refusal becomes null, and the list is still
    // read again.
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => null)
    for (const track of stream?.getTracks() ?? []) track.stop()
    await refresh()
  }
  if (!supported) return null
  return (
    <SettingAnchor settingId={settingId}>
      <SettingField label={t(label)} help={t(help)} htmlFor={id} settingKey={key}>
        {labelsHidden && (
          <Button size="sm" onClick={() => void onShowDevices()}>
            {t('settings.voice.showDevices')}
          </Button>
        )}
        <Select value={chosen?.id ?? systemChoice} onValueChange={choose} disabled={!loaded}>
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value={systemChoice}>{t('settings.voice.systemDevice')}</SelectItem>
            {isMissing && (
              <SelectItem value={chosen.id}>
                {/* Before the devices are known, nobody can tell whether it is there. */}
                {loaded && !labelsHidden ? t('settings.voice.deviceGone', { name: chosen.label }) : chosen.label}
              </SelectItem>
            )}
            {shown.map(({ deviceId, label: name }) => (
              <SelectItem key={deviceId} value={deviceId}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
    </SettingAnchor>
  )
}
