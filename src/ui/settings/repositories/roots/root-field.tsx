/*
 * Edits a setting that holds a folder path, either by typing or through the picker. Both ways end
 * in one `write`, which decides between clearing the setting, refusing the path and storing it.
 * The draft keeps what is being typed apart from the stored value, and the validity message
 * follows the draft, not the setting. A separate hook brings the field into view when the address
 * asks for it.
 */
import { FolderOpen } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { useLocation, useNavigate } from '@tanstack/react-router'
import { recordOf } from '#common/json/read.ts'
import { settings, type SettingId } from '#contract/settings/values.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useDraftField } from '#ui/settings/frame/setting-text.tsx'
import styles from '../repositories.module.css'

interface RootFieldProps {
  settingId: SettingId & `defaults.${string}`
  /** In force while nothing is stored. */
  fallback: string
  /** Stores a path in place of the plain write. */
  store?: (path: string) => Promise<unknown>
  /**
   * Without it every path is accepted. It sees trimmed text when the person types, and it is not
   * asked about an empty field.
   */
  isValid?: (text: string) => boolean
  /** Below the field. */
  note?: ReactNode
  actions?: ReactNode
}

/** A folder under which Orvane makes others. An empty field brings the default back. */
export function RootField({ settingId, fallback, store, isValid, note, actions }: RootFieldProps) {
  const t = useTranslation()
  const { key, labelKey, descriptionKey } = settings[settingId]
  const { value } = useSettingWithLocal(key)
  const { mutateAsync: set } = useSetSetting()
  const { mutateAsync: clear } = useClearSetting()
  const { pick } = useDirectoryPicker()
  const field = useRef<HTMLInputElement>(null)
  useRootFieldFocus(key, field)
  const text = typeof value === 'string' ? value : ''
  // The order matters: an empty path must clear the setting before `isValid` could refuse it. A
  // refused path gives false and writes nothing.
  const write = async (path: string): Promise<unknown> => {
    if (path === '') return clear(key)
    if (isValid && !isValid(path)) return false
    // The plain write takes JSON, so `/src` is sent as `"/src"` with its quotes. A custom `store`
    // receives the bare path.
    return store ? store(path) : set({ key, value: JSON.stringify(path) })
  }
  // Trimming happens here, so a field holding only blanks counts as empty and brings the default
  // back.
  const draft = useDraftField(text, (typed) => write(typed.trim()))
  async function browse() {
    // With nothing stored the picker gets no starting path at all, not an empty one.
    const path = await pick({ title: t(labelKey), defaultPath: text || undefined })
    // A cancelled choice must not reach `write`, where an empty path would clear the setting.
    if (path) await write(path)
  }
  // Trims and checks as `write` does, so the message appears for just the text that would be
  // refused. An empty field is not wrong, since it stands for the default.
  const isWrong = isValid !== undefined && draft.value.trim() !== '' && !isValid(draft.value.trim())
  return (
    <SettingAnchor settingId={settingId}>
      <SettingField label={t(labelKey)} htmlFor={key} help={t(descriptionKey)} settingKey={key} layout="stack">
        <div className={styles.rootField}>
          <Input
            {...draft}
            ref={field}
            id={key}
            size="sm"
            spellCheck={false}
            autoComplete="off"
            placeholder={fallback}
            aria-invalid={isWrong || undefined}
            className={styles.code}
          />
          <IconButton
            size="sm"
            label={t('settings.chooseFolder')}
            onClick={() => logFailure('choosing a folder', browse())}
          >
            <FolderOpen aria-hidden />
          </IconButton>
          {actions}
        </div>
      </SettingField>
      {isWrong ? (
        <p role="alert" className={styles.problem}>
          {t('settings.worktreeRoot.invalid')}
        </p>
      ) : (
        note
      )}
    </SettingAnchor>
  )
}

/** A link can lead to one of these fields. */
function useRootFieldFocus(key: string, field: React.RefObject<HTMLInputElement | null>): void {
  const navigate = useNavigate()
  // The link names the field by its setting key, in `focus`.
  const isAsked = useLocation({ select: ({ search }) => recordOf(search)?.focus === key })
  const show = useEffectEvent(() => {
    field.current?.scrollIntoView({ block: 'center' })
    field.current?.focus()
    // Takes the request out of the address once it is met, along with the rest of the search.
    // Replacing the entry keeps Back from returning to the link and moving the focus again.
    void navigate({ search: {} as never, replace: true })
  })
  useEffect(() => {
    if (!isAsked) return
    // The page around it is still being laid out.
    let frame = requestAnimationFrame(() => void (frame = requestAnimationFrame(() => show())))
    // `frame` is overwritten when the first callback asks for the second frame, so this cancels
    // whichever of the two is pending.
    return () => cancelAnimationFrame(frame)
  }, [isAsked])
}
