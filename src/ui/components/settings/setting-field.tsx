import { useMemo, type ReactNode } from 'react'
import { FieldContext } from '../inputs/field-context.ts'
import { mergeClassNames } from '../primitives/class-names.ts'
import { FieldControlContext } from '../primitives/layers/layer-contexts.ts'
import { VisuallyHidden } from '../primitives/visually-hidden.tsx'
import { SaveIndicator } from '../save-status/save-indicator.tsx'
import { useSaveTracker } from '../save-status/setting-save-status.ts'
import styles from './settings.module.css'

/** The styles of texts on settings pages. */
export const settingsTextStyles = {
  label: styles.label!,
  help: styles.help!,
  groupTitle: styles.groupTitle!,
  caption: styles.caption!,
}

/** Beside the control of a setting: how its last change went. */
export function SettingSaveStatus({ settingKey, label }: { settingKey: string; label: string }) {
  return <SaveIndicator status={useSaveTracker(settingKey, label)} label={label} className={styles.status!} />
}

export interface ControlRowProps {
  label: string
  /** The label is only read out. */
  hideLabel?: boolean
  /** The id of the control. Groups of options take their name from `fieldLabelId` of it. */
  htmlFor: string
  help?: ReactNode
  /** Before the control, such as a `SaveIndicator`. */
  status?: ReactNode
  /** `row`: the control stands at the end of the label's row, where that is wide enough. `stack`: below it, as wide as the page. */
  layout?: 'row' | 'stack'
  children: ReactNode
}

export const fieldLabelId = (controlId: string): string => `${controlId}-label`

/** As a `SettingField`, for what isn't stored as a setting. */
export function ControlRow({
  label,
  hideLabel = false,
  htmlFor,
  help,
  status,
  layout = 'row',
  children,
}: ControlRowProps) {
  const helpId = help ? `${htmlFor}-help` : undefined
  const field = useMemo(() => ({ controlId: htmlFor, helpId, messageId: `${htmlFor}-message` }), [htmlFor, helpId])
  const name = (
    <label id={fieldLabelId(htmlFor)} htmlFor={htmlFor} className={styles.label}>
      {label}
    </label>
  )
  return (
    <div data-slot="setting-field" className={mergeClassNames(styles.row, layout === 'stack' && styles.stack)}>
      <div className={styles.words}>
        {hideLabel ? <VisuallyHidden>{name}</VisuallyHidden> : name}
        {help && (
          <p id={helpId} className={styles.help}>
            {help}
          </p>
        )}
      </div>
      <div className={styles.control}>
        {status}
        <FieldControlContext value="row">
          <FieldContext value={field}>{children}</FieldContext>
        </FieldControlContext>
      </div>
    </div>
  )
}

export interface SettingFieldProps extends Omit<ControlRowProps, 'status'> {
  /** Where the setting is stored. */
  settingKey: string
}

/** The label of a setting, what it does, its control, and whether a change was saved. */
export const SettingField = ({ settingKey, ...props }: SettingFieldProps) => (
  <ControlRow {...props} status={<SettingSaveStatus settingKey={settingKey} label={props.label} />} />
)

interface ButtonRowProps {
  label: string
  help?: ReactNode
  status?: ReactNode
  children: ReactNode
}

/** Words with buttons at their end. The row is named by the label, and each button by its own. */
export const ButtonRow = ({ label, help, status, children }: ButtonRowProps) => (
  <div role="group" aria-label={label} data-slot="button-row" className={styles.row}>
    <div className={styles.words}>
      <span className={styles.label}>{label}</span>
      {help && <p className={styles.help}>{help}</p>}
    </div>
    <div className={styles.control}>
      {status}
      {children}
    </div>
  </div>
)

export interface ControlFieldProps {
  controlId: string
  /** The id of the text that describes the control. */
  helpId?: string | undefined
  settingKey: string
  /** What is saved, for those who only hear it. */
  saveLabel: string
  className?: string
  children: ReactNode
}

/** As a `SettingField`, for a control whose label stands elsewhere. */
export function ControlField({ controlId, helpId, settingKey, saveLabel, className, children }: ControlFieldProps) {
  const field = useMemo(() => ({ controlId, helpId, messageId: `${controlId}-message` }), [controlId, helpId])
  return (
    <div data-slot="control-field" className={mergeClassNames(styles.control, className)}>
      <SettingSaveStatus settingKey={settingKey} label={saveLabel} />
      <FieldControlContext value="row">
        <FieldContext value={field}>{children}</FieldContext>
      </FieldControlContext>
    </div>
  )
}
