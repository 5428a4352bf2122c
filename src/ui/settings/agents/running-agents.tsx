/*
 * Offers two groups of controls: what keeps agents running, and after how long idle ones are put
 * to sleep. Most rows only name a setting id and leave reading and writing to the shared controls.
 * The limit mode is the exception, since choosing it must also dismiss a hint that is offered
 * elsewhere. The switch for `general.keep-agents-running` depends on `quitsHere`: it is missing
 * when the host bridge is bound to a remote server, and present when there is no bridge at all.
 */
import { idleSleepMs, limitFallbackModes, type IdleSleep } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { RadioCardGroup } from '#ui/components/settings/choices.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLimitHintDismissal } from '#ui/session/view/limit/limit-hint.ts'
import { useLimitMode } from '#ui/session/view/limit/use-limit-model.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingChoice, SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { KeepMachineAwakeControl } from '../general/agent-controls.tsx'
import { quitsHere } from './quits-here.ts'

/** What keeps agents at work. */
export function KeepRunning() {
  return (
    <>
      {quitsHere() && <SettingSwitch settingId="general.keep-agents-running" />}
      <KeepMachineAwakeControl />
      <SettingSwitch settingId="agents.overload-retry" />
      <LimitModeControl />
    </>
  )
}

function LimitModeControl() {
  const t = useTranslation()
  const id = 'limit-mode'
  const [mode, setMode] = useLimitMode()
  const hint = useLimitHintDismissal()
  const choose = (value: string) => {
    // The radio group hands over a plain string; looking it up in the list narrows it to a known
    // mode. An unknown value, or the mode that is already set, ends here, so neither dismisses the
    // hint nor writes anything.
    const chosen = limitFallbackModes.find((each) => each === value)
    if (!chosen || chosen === mode) return
    // Whoever has chosen here needs no offer to choose.
    hint.dismiss()
    setMode(chosen)
  }
  return (
    <SettingAnchor settingId="agents.limit-fallback">
      <SettingField
        label={t('settings.limitFallback.modeLabel')}
        help={t('settings.limitFallback.modeHelp')}
        htmlFor={id}
        settingKey={settings['agents.limit-fallback'].key}
        layout="stack"
      >
        <RadioCardGroup
          id={id}
          value={mode}
          options={limitFallbackModes.map((value) => ({
            value,
            title: t(`settings.limitFallback.setting.${value}`),
            description: t(`settings.limitFallback.setting.${value}Help`),
          }))}
          onValueChange={choose}
        />
      </SettingField>
    </SettingAnchor>
  )
}

export function IdleAgents() {
  const t = useTranslation()
  // `Object.keys` is typed as plain strings, hence the cast. The durations come from the keys of
  // `idleSleepMs`, so a key added there appears in both selects and needs a text under
  // `settings.idleSleep.after`. The selects share this list and differ in their fallback, `1h` and
  // `15m`, which both have to be among the keys.
  const options = (Object.keys(idleSleepMs) as IdleSleep[]).map((value) => ({
    value,
    label: t(`settings.idleSleep.after.${value}`),
  }))
  return (
    <>
      <SettingChoice settingId="general.idle-agent-sleep" as="select" fallback="1h" options={options} />
      <SettingChoice settingId="general.idle-ask-orvane-sleep" as="select" fallback="15m" options={options} />
      <SettingSwitch settingId="general.terminal-typed-wake" />
    </>
  )
}
