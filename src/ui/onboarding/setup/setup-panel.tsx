/*
 * Draws the setup checklist as two labelled sections, required and optional, in which a row is a
 * link to the settings page where that step is done. The checklist arrives with a `completed` flag
 * on its items, so no progress is worked out or stored here. A click on a row navigates and calls
 * `onClose`; hiding the reminder is left to the caller through `onHide`.
 */
import { Link } from '@tanstack/react-router'
import { ChevronRight, Circle, CircleCheck } from 'lucide-react'
import { settings } from '#contract/settings/values.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SetupChecklist, SetupItem, SetupItemId } from '#ui/tasks/guidance/setup-checklist.ts'
import styles from './setup.module.css'

/** The page brings the field of that folder into view. */
const rootField = (id: 'defaults.repositories-root' | 'defaults.worktrees-root') => ({
  to: '/settings/repositories',
  search: { focus: settings[id].key },
})

/**
 * Typed as a full record, so a new `SetupItemId` doesn't compile until it has a destination. The
 * two root entries share a page and differ only in `focus`, the key of the setting.
 */
const places: Record<SetupItemId, { to: string; search?: object }> = {
  connectAgent: { to: '/settings/agents' },
  connectTrackers: { to: '/settings/integrations' },
  setRepositoriesRoot: rootField('defaults.repositories-root'),
  setWorktreeRoot: rootField('defaults.worktrees-root'),
}

interface SetupPanelProps {
  checklist: SetupChecklist
  onClose: () => void
  /** Missing where there is nothing to be reminded of. */
  onHide: (() => void) | undefined
}

/** What a profile is set up with, and the way to each of it. */
export function SetupPanel({ checklist: { items, optional }, onClose, onHide }: SetupPanelProps) {
  const t = useTranslation()
  // Called as a plain function, not used as a component: a component type created anew on each
  // render would make React remount both sections every time.
  const list = (label: string, rows: readonly SetupItem[]) => (
    <section aria-label={label}>
      <h3>{label}</h3>
      <ul>
        {rows.map(({ id, completed }) => {
          // For the icon below, `completed || undefined` leaves the attribute out on open items,
          // where `false` would be written as `data-done="false"` and still match `[data-done]`.
          const Icon = completed ? CircleCheck : Circle
          return (
            <li key={id}>
              <Link {...(places[id] as { to: '/' })} className={styles.item} onClick={onClose}>
                <Icon aria-hidden data-done={completed || undefined} />
                <span>
                  {t(`onboarding.setup.${id}`)}
                  {completed && <VisuallyHidden> ({t('onboarding.setup.done')})</VisuallyHidden>}
                </span>
                <ChevronRight aria-hidden />
              </Link>
            </li>
          )
        })}
      </ul>
    </section>
  )
  return (
    <div className={styles.panel}>
      {list(t('onboarding.setup.required'), items)}
      {list(t('onboarding.setup.optional'), optional)}
      {onHide && (
        <Button size="sm" variant="ghost" onClick={onHide}>
          {t('onboarding.setup.hide')}
        </Button>
      )}
    </div>
  )
}
