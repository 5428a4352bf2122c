import { useId, useRef, useState, type ChangeEvent, type KeyboardEvent } from 'react'
import type { SettingDefinition } from '#contract/settings/definitions.ts'
import { settings, type SettingId } from '#contract/settings/values.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { reportRefusedChange } from '#ui/components/save-status/setting-save-status.ts'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useWhenGone } from '#ui/foundation/helpers/use-when-gone.ts'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { describeAcceptedValues, formatSettingValue, parseSettingDraft } from './setting-draft.ts'

/**
 * A text of its own while somebody types, which `commit` gets when they leave the field or press Enter. Escape takes it
 * back. When `commit` answers false or fails, the text was not taken, and stays in the field. `commit` tells why.
 */
export function useDraftField(text: string, commit: (draft: string) => unknown) {
  const [draft, setDraft] = useState<string | null>(null)
  const finish = () => {
    setDraft(null)
    if (draft === null || draft === text) return
    const keep = () => setDraft((newer) => newer ?? draft)
    void Promise.resolve(commit(draft)).then((isTaken) => isTaken === false && keep(), keep)
  }
  // A page that goes away under the cursor, as by the browser's back key, tells the field no blur.
  useWhenGone(finish)
  const isUnsaved = draft !== null && draft !== text
  useUnsavedWork(isUnsaved)
  return {
    value: draft ?? text,
    onChange: (event: { target: { value: string } }) => setDraft(event.target.value),
    onBlur: finish,
    onKeyDown(event: KeyboardEvent) {
      if (event.nativeEvent.isComposing) return
      if (event.key === 'Enter') finish()
      if (event.key !== 'Escape' || draft === null) return
      event.stopPropagation()
      setDraft(null)
    },
  }
}

interface SettingTextInputProps {
  id: string
  setting: Pick<SettingDefinition, 'key' | 'type' | 'defaultValue'>
  placeholder?: string | undefined
  labelledBy?: string
  /** An empty field brings the default back, where there is nothing else that it could mean. */
  clearsWhenEmpty?: boolean
}

/** Edits a number, a text or a path as it is stored. What isn't accepted is never written, and the field says so. */
export function SettingTextInput({
  id,
  setting: { key, type, defaultValue },
  placeholder,
  labelledBy,
  clearsWhenEmpty = false,
}: SettingTextInputProps) {
  const t = useTranslation()
  const { value: stored } = useSettingWithLocal(key)
  const { mutateAsync: store } = useSetSetting()
  const { mutateAsync: clear } = useClearSetting()
  const text = formatSettingValue(stored ?? defaultValue)
  /** The browser hands out no text of half a number, as "1e", as if the field were empty. */
  const isHalfTyped = useRef(false)
  const draft = useDraftField(text, (typed) => {
    if (isHalfTyped.current) return reportRefusedChange(key, describeAcceptedValues(t, type))
    if (clearsWhenEmpty && typed.trim() === '') return clear(key)
    const parsed = parseSettingDraft(type, typed)
    if (parsed) return formatSettingValue(parsed.value) === text || store({ key, value: JSON.stringify(parsed.value) })
    reportRefusedChange(key, describeAcceptedValues(t, type))
    return false
  })
  return (
    <Input
      {...draft}
      onChange={(event: ChangeEvent<HTMLInputElement>) => {
        isHalfTyped.current = event.target.validity.badInput
        draft.onChange(event)
      }}
      onBlur={({ target }) => {
        draft.onBlur()
        // React sees no difference to an empty field.
        if (isHalfTyped.current) target.value = text
      }}
      id={id}
      size="sm"
      spellCheck={false}
      autoComplete="off"
      placeholder={placeholder}
      aria-labelledby={labelledBy}
      {...(type.kind === 'number' && { type: 'number', min: type.min, max: type.max, step: type.step ?? 'any' })}
    />
  )
}

type TextSettingId = {
  [Id in SettingId]: (typeof settings)[Id]['type'] extends { kind: 'number' | 'string' | 'path' } ? Id : never
}[SettingId]

/** A number, text or path of the catalogue, with its texts and its anchor. */
export function SettingText({ settingId, placeholder }: { settingId: TextSettingId; placeholder?: string }) {
  const t = useTranslation()
  const id = useId()
  const setting: Omit<SettingDefinition, 'kind' | 'id'> = settings[settingId]
  return (
    <SettingAnchor settingId={settingId}>
      <SettingField
        label={t(setting.labelKey)}
        htmlFor={id}
        help={setting.descriptionKey && t(setting.descriptionKey)}
        settingKey={setting.key}
      >
        <SettingTextInput id={id} setting={setting} placeholder={placeholder} clearsWhenEmpty />
      </SettingField>
    </SettingAnchor>
  )
}
