/*
 * Shows a button that opens a searchable menu of grouped options, of which any number can be
 * chosen. The component keeps no choice of its own: a click works out the new list of keys and
 * hands it to the parent, which has to pass it back as the chosen keys. Options that are already
 * there stay usable while others load or after a part has failed to load.
 */
import { Check, ChevronDown } from 'lucide-react'
import { DropdownMenu, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { CommandInput, CommandItem, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../automations.module.css'

export interface ChoiceGroup {
  /**
   * Also the React key of the group and part of the text that is searched, so titles must differ
   * within one picker.
   */
  title: string
  /**
   * Keys share one flat list of chosen keys, so they must be unique across groups too. An option
   * is disabled as soon as it has a reason, and the reason is shown as its description.
   */
  options: readonly { key: string; label: string; disabledReason?: string }[]
}

export interface ChoicePickerProps {
  id: string
  label: string
  groups: readonly ChoiceGroup[]
  /** More may come. */
  isLoading: boolean
  /** Why some are missing. */
  error: Error | null
  /**
   * May hold keys that no group offers. They stay in the list when another option is toggled.
   */
  chosen: readonly string[]
  /** Shown while nothing is chosen. */
  placeholder: string
  /** What is chosen, in few words. */
  summary: string
  invalid?: boolean
  onChange: (chosen: string[]) => void
}

/** Any number of many things, which are searched. */
export function ChoicePicker(props: ChoicePickerProps) {
  const { id, label, groups, isLoading, error, chosen, placeholder, summary, invalid = false, onChange } = props
  const t = useTranslation()
  // Empty groups go, so that no group is drawn without options and a length of zero below means
  // that there is nothing to choose from.
  const shown = groups.filter(({ options }) => options.length > 0)
  // Builds a new list and leaves the old one as it is. With a and b chosen, b gives [a], while c
  // gives [a, b, c], so new keys come last.
  const toggle = (key: string) =>
    onChange(chosen.includes(key) ? chosen.filter((each) => each !== key) : [...chosen, key])
  // Below the options stands at most one message: an error goes before loading, and the note that
  // there is nothing appears only when neither applies. That note depends on the groups and not on
  // the search text.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button id={id} variant="outline" aria-invalid={invalid || undefined} className={styles.choice}>
          <span className={styles.choiceText} data-empty={summary === '' || undefined}>
            {summary || placeholder}
          </span>
          <ChevronDown aria-hidden className={iconClass()} />
        </Button>
      </DropdownMenuTrigger>
      <PickerMenuContent side="bottom" align="start">
        <CommandList>
          <CommandInput aria-label={label} placeholder={t('aiTriggers.builder.scope.search')} />
          <CommandItems aria-label={label} aria-multiselectable>
            {shown.map(({ title, options }) => (
              <div key={title} role="group" aria-label={title}>
                {options.map(({ key, label: name, disabledReason }) => (
                  <CommandItem
                    key={key}
                    value={`${title} ${name}`}
                    disabled={disabledReason !== undefined}
                    aria-checked={chosen.includes(key)}
                    onSelect={() => toggle(key)}
                  >
                    <Check aria-hidden className={iconClass(undefined, styles.check)} data-on={chosen.includes(key)} />
                    <PickerItemText name={name} description={disabledReason} />
                  </CommandItem>
                ))}
              </div>
            ))}
          </CommandItems>
          {error ? (
            <p role="alert" className={styles.hint}>
              {error.message}
            </p>
          ) : isLoading ? (
            <LoadingStatus label={t('common.loading')} />
          ) : (
            shown.length === 0 && <p className={styles.hint}>{t('aiTriggers.builder.scope.none')}</p>
          )}
        </CommandList>
      </PickerMenuContent>
    </DropdownMenu>
  )
}
