/*
 * Renders who wrote a revision and when, as inline parts of a line. Both show a short text: the
 * actor's label, or the age of the revision with its exact time in a tooltip.
 */
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { actorLabelText, type DisplayActor } from './actors.ts'
import styles from './history.module.css'

/** An agent's name leads to its session. */
export function ActorLabel({ taskId, actor }: { taskId: string; actor: DisplayActor }) {
  const t = useTranslation()
  const showTask = useShowTask()
  const label = actorLabelText(t, actor)
  // An agent whose session has no known name stays plain text. The test also narrows both fields
  // from null for the button below.
  if (actor.kind !== 'agent' || actor.sessionId === null || actor.sessionName === null) return <span>{label}</span>
  const { sessionId, sessionName } = actor
  return (
    <button
      type="button"
      aria-label={t('taskDetail.noteHistory.actor.openSession', { session: sessionName })}
      className={styles.actor}
      onClick={() => showTask({ taskId, sessionId })}
    >
      {label}
    </button>
  )
}

/** `at` is in ISO form. */
export function RevisionTime({ at, now }: { at: string; now: number }) {
  const t = useTranslation()
  // Without a `timeZone` this is written in the reader's own zone, whatever offset `at` carries.
  const exact = new Date(at).toLocaleString(t.locale, { dateStyle: 'full', timeStyle: 'medium' })
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <time dateTime={at}>{messageAgeText(t, at, now)}</time>
      </TooltipTrigger>
      <TooltipContent>{exact}</TooltipContent>
    </Tooltip>
  )
}
