/*
 * Draws the popover in which a person picks whose items the to-do list has, from which
 * repositories and how far back. It keeps no state of its own: the scope and the view come in as
 * props, and each choice goes out as a partial change or a new view. The first view leads to the
 * two pickers for repositories and time, and their back button returns to it. Warnings about very
 * large repositories are built in one place and used by both the first view and the repository
 * picker.
 */
import { ArrowLeft, ChevronRight, ListFilter } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ListedRepository } from '#common/providers/read-answers.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { CheckboxBox } from '#ui/components/surfaces/check-mark.tsx'
import { CommandInput, CommandItem, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SkippedList } from '#ui/providers/data/lists/skipped-lists.ts'
import { windowDayCounts } from '#ui/providers/explorer/criteria/time-window.ts'
import { ScopeWarningLine } from './notices.tsx'
import {
  hugeListWarning,
  todoAllHint,
  todoReposRow,
  todoScopeDetail,
  windowText,
  type TodoScope,
} from './todo-scope.ts'
import styles from './todo.module.css'

export interface TodoScopeMenuProps {
  scope: TodoScope
  /**
   * Gets just the fields that change; the caller has to merge them into the scope it holds.
   */
  onChange: (changes: Partial<TodoScope>) => void
  /** The repositories that are listed, or could be. */
  listed: readonly ListedRepository[]
  skipped: readonly SkippedList[]
  /** Busy ones that were chosen all the same. */
  capped: readonly SkippedList[]
  /** What is shown; null while it is closed. */
  view: ScopeView | null
  onView: (view: ScopeView | null) => void
}

/**
 * `scope` is the view that the popover opens with; the other two are reached from its rows and
 * lead back to it.
 */
export type ScopeView = 'scope' | 'repos' | 'window'

/**
 * Chooses which issues and pull requests the to-do list has: the person's own, or everybody's in their repositories.
 */
export function TodoScopeMenu(props: TodoScopeMenuProps) {
  const { scope, skipped, view, onView } = props
  const t = useTranslation()
  const whose = t(`dashboard.todo.scope.${scope.scope}`)
  // The chosen repositories stay in the scope while it is `related`, but they narrow nothing
  // there, so they are not counted in the name.
  const count = scope.scope === 'everything' ? scope.repos.length : 0
  // Else a list that is narrowed would pass for all that there is.
  const name = count > 0 ? `${whose} · ${t('launcher.explorer.repos.countLabel', { count })}` : whose
  // Goes to the first view. Closing is a different matter: the popover then reports `null`, and
  // opening it again starts at the first view, whichever was open before.
  const back = () => onView('scope')
  return (
    <Popover open={view !== null} onOpenChange={(open) => onView(open ? 'scope' : null)}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="xs" aria-label={`${t('dashboard.todo.scope.label')}: ${name}`}>
          <ListFilter aria-hidden className={iconClass()} />
          {name}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t('dashboard.todo.scope.label')} className={styles.scope}>
        {view === 'repos' && <TodoReposOptions {...props} onBack={back} />}
        {view === 'window' && (
          <TodoWindowDaysOptions
            windowDays={scope.windowDays}
            onWindowDaysChange={(windowDays) => props.onChange({ windowDays })}
            onBack={back}
          />
        )}
        {view === 'scope' && <ScopeOptions {...props} skipped={skipped} />}
      </PopoverContent>
    </Popover>
  )
}

/**
 * Groups by repository key first, so that several capped lists of one repository are judged
 * together. Groups for which there is nothing to say are dropped.
 */
const hugeWarnings = (t: Translator, capped: readonly SkippedList[]) =>
  [...Map.groupBy(capped, ({ key }) => key).values()].flatMap((lists) => hugeListWarning(t, lists) ?? [])

/**
 * Each option describes the scope as it would be if that option were picked, by overriding just
 * `scope.scope` in a copy. Of the warnings the first one alone is shown, and just with
 * `everything`; the repository picker has them all. The rows for repositories and time appear once
 * `everything` is chosen, as they have no say over `related`.
 */
function ScopeOptions({ scope, onChange, skipped, capped, onView }: TodoScopeMenuProps) {
  const t = useTranslation()
  const repos = todoReposRow(t, scope.repos, skipped)
  return (
    <>
      <RadioGroup aria-label={t('dashboard.todo.scope.label')}>
        {(['related', 'everything'] as const).map((value) => (
          <RadioOption
            key={value}
            name="todo-scope"
            title={t(`dashboard.todo.scope.${value}`)}
            description={
              <ScopeDetailWithHuge
                detail={todoScopeDetail(t, { ...scope, scope: value }, skipped)}
                huge={value === 'everything' ? hugeWarnings(t, capped)[0] : undefined}
              />
            }
            checked={scope.scope === value}
            onChange={() => onChange({ scope: value })}
          />
        ))}
      </RadioGroup>
      {scope.scope === 'everything' && (
        <>
          <DrillRow
            label={t('dashboard.todo.scope.repos')}
            value={repos.value}
            accessibleName={repos.accessibleName}
            onOpen={() => onView('repos')}
          />
          <DrillRow
            label={t('dashboard.todo.scope.updated')}
            value={windowText(t, scope.windowDays)}
            onOpen={() => onView('window')}
          />
        </>
      )}
    </>
  )
}

/** The detail, and what the person should know of a repository that they have chosen. */
function ScopeDetailWithHuge({ detail, huge }: { detail: string; huge: string | undefined }) {
  const t = useTranslation()
  // Without a warning the plain string is enough, and the slots are not needed.
  if (!huge) return detail
  // The warning needs its own styling inside a translated sentence. The translation therefore gets
  // both parts as named slots and can put them in the order that the language wants.
  const names = { detail, huge: <span className={styles.huge}>{huge}</span> }
  return (
    <TextWithSlots
      text={({ detail: plain = '', huge: warning = '' }) =>
        t('dashboard.todo.scope.detailWithHuge', { detail: plain, huge: warning })
      }
      names={names}
    />
  )
}

interface DrillRowProps {
  label: string
  value: string
  /**
   * For when label and value read aloud don't say enough. Left out, the button is named by its own
   * text.
   */
  accessibleName?: string
  onOpen: () => void
}

const DrillRow = ({ label, value, accessibleName, onOpen }: DrillRowProps) => (
  <button type="button" aria-label={accessibleName} className={styles.drill} onClick={onOpen}>
    {label}
    <span>{value}</span>
    <ChevronRight aria-hidden className={iconClass('sm')} />
  </button>
)

/**
 * Takes the focus on its back button when it appears, since the row that was pressed to get here
 * is gone. `children` come after the title and hold a further control, such as the one that
 * empties the choice.
 */
function PickerBackHeader({ title, onBack, children }: { title: string; onBack: () => void; children?: ReactNode }) {
  const t = useTranslation()
  return (
    <header className={styles.backHeader}>
      {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the view has taken the place of what had the focus */}
      <IconButton size="xs" autoFocus label={t('dashboard.options.back')} onClick={onBack}>
        <ArrowLeft aria-hidden />
      </IconButton>
      <h3>{title}</h3>
      {children}
    </header>
  )
}

interface TodoWindowDaysOptionsProps {
  windowDays: number
  onWindowDaysChange: (days: number) => void
  onBack: () => void
}

/** How long ago an item may have been changed last. */
export function TodoWindowDaysOptions({ windowDays, onWindowDaysChange, onBack }: TodoWindowDaysOptionsProps) {
  // The choice is reported by the change, but the way back hangs on the click. A click on the
  // window that is already in use changes nothing and should still lead back.
  const t = useTranslation()
  return (
    <>
      <PickerBackHeader title={t('dashboard.todo.scope.updated')} onBack={onBack} />
      <RadioGroup aria-label={t('dashboard.todo.scope.updatedLabel')}>
        {windowDayCounts.map((days) => (
          <RadioOption
            key={days}
            name="todo-window"
            title={windowText(t, days)}
            checked={days === windowDays}
            onChange={() => onWindowDaysChange(days)}
            onClick={onBack}
          />
        ))}
      </RadioGroup>
    </>
  )
}

function TodoReposOptions(props: TodoScopeMenuProps & { onBack: () => void }) {
  const { scope, onChange, listed, skipped, capped, onBack } = props
  const t = useTranslation()
  // As a set, so that one symmetric difference both adds and removes: from `a, b`, picking `b`
  // gives `a`, and picking `c` gives `a, b, c`. An empty choice means no narrowing. A chosen key
  // that isn't in `listed` has no row, yet it is kept on each toggle until the whole choice is
  // emptied.
  const chosen = new Set(scope.repos)
  // All of them are shown below the list, with the text as the key. The hint above it covers the
  // skipped and the capped lists together.
  const warnings = hugeWarnings(t, capped)
  return (
    <>
      <PickerBackHeader title={t('dashboard.todo.scope.repos')} onBack={onBack}>
        {chosen.size > 0 && (
          <Button variant="ghost" size="xs" onClick={() => onChange({ repos: [] })}>
            {t('dashboard.todo.scope.reposAll')}
          </Button>
        )}
      </PickerBackHeader>
      <p className={styles.hint}>{todoAllHint(t, [...skipped, ...capped])}</p>
      <CommandList>
        <CommandInput
          aria-label={t('launcher.explorer.repos.search')}
          placeholder={t('launcher.explorer.repos.search')}
        />
        <CommandItems aria-label={t('dashboard.todo.scope.repos')} aria-multiselectable className={styles.repos}>
          {listed.map(({ key, repo }) => (
            <CommandItem
              key={key}
              value={repo}
              aria-checked={chosen.has(key)}
              onSelect={() => onChange({ repos: [...chosen.symmetricDifference(new Set([key]))] })}
            >
              <CheckboxBox checked={chosen.has(key)} size="sm" />
              {repo}
            </CommandItem>
          ))}
        </CommandItems>
      </CommandList>
      {warnings.map((warning) => (
        <ScopeWarningLine key={warning} warning={warning} />
      ))}
    </>
  )
}
