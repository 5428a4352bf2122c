/*
 * Lets the person choose a private key from those found on this computer, or type the path of
 * another. The parent holds the path, while this component only remembers that the person wants to
 * type. The menu's value is worked out from both on every render.
 */
import { useId, useState } from 'react'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLocalSshKeys } from '#ui/work/machines/reads.ts'

interface KeyFileChoiceProps {
  /** Empty for none. */
  path: string
  /** A connection may do without one. */
  allowsNone: boolean
  disabled?: boolean
  onChange: (path: string) => void
}

/**
 * Values of the menu that stand beside real paths. They are turned into an empty path before they
 * reach the parent.
 */
const [none, other] = ['none', 'other']
/**
 * Splits at both kinds of slash, so /home/me/.ssh/id_work and C:\keys\id_work both give id_work.
 */
const nameOf = (path: string) => path.split(/[/\\]/).at(-1) ?? path

/** The person's private keys, or any other file by its path. */
export function KeyFileChoice({ path, allowsNone, disabled = false, onChange }: KeyFileChoiceProps) {
  const t = useTranslation()
  const id = useId()
  const { data: keys = [], isSuccess } = useLocalSshKeys(true)
  // Needed because an empty path alone does not tell "other, not typed yet" from "none".
  const [isOther, setOther] = useState(false)
  const isListed = keys.some(({ privatePath }) => privatePath === path)
  // The text field shows if the person chose it, if the path is not among the keys, or if a key is
  // required and there are none. The last two wait for the list, or a listed key would flash up as
  // typed while it loads.
  const typesPath =
    isOther || (isSuccess && path !== '' && !isListed) || (isSuccess && keys.length === 0 && !allowsNone)
  // With an empty path, the menu stands at none where that is allowed. Otherwise it gets an empty
  // value and shows its placeholder.
  const value = typesPath ? other : path === '' ? (allowsNone ? none : '') : path
  return (
    <>
      <Field
        label={t('remote.connectionFields.key')}
        htmlFor={`${id}-key`}
        help={allowsNone ? t('remote.connectionFields.keyHelp') : undefined}
      >
        <Select
          value={value}
          disabled={disabled}
          onValueChange={(chosen) => {
            // Choosing a listed key hides the text field again. Choosing other starts with an
            // empty path, so the earlier key is not kept.
            setOther(chosen === other)
            onChange(chosen === none || chosen === other ? '' : chosen)
          }}
        >
          <SelectTrigger id={`${id}-key`}>
            <SelectValue placeholder={t('remote.connectionFields.key')} />
          </SelectTrigger>
          <SelectContent>
            {allowsNone && <SelectItem value={none}>{t('remote.connectionFields.keyNone')}</SelectItem>}
            {keys.map(({ privatePath }) => (
              <SelectItem key={privatePath} value={privatePath}>
                {nameOf(privatePath)}
              </SelectItem>
            ))}
            <SelectItem value={other}>{t('remote.connectionFields.keyOther')}</SelectItem>
          </SelectContent>
        </Select>
      </Field>
      {typesPath && (
        <Field label={t('remote.connectionFields.keyPath')} htmlFor={`${id}-path`}>
          <Input
            id={`${id}-path`}
            value={path}
            disabled={disabled}
            spellCheck={false}
            autoComplete="off"
            onChange={({ target }) => {
              // Keeps the text field open when the path is cleared, or when the typed path happens
              // to equal a listed key.
              setOther(true)
              onChange(target.value)
            }}
          />
        </Field>
      )}
    </>
  )
}
