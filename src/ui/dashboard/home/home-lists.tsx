import { useQuery } from '@tanstack/react-query'
import { Link } from '@tanstack/react-router'
import { ArchiveRestore, ChevronRight, PanelRight } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { TaskBucket } from '#common/attention/task-rows.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import { baseName } from '#common/text/base-name.ts'
import { StatusDot, type StatusDotProps } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { useRestoreArchivedSession } from '#ui/session/view/actions/lifecycle.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useRepos } from '#ui/tasks/data/places.ts'
import { useTasks, useUnarchiveTask } from '#ui/tasks/data/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { openPreviewTarget } from '#ui/tasks/panes/preview-panes.ts'
import { useDashboardRows } from '../model/dashboard-rows.ts'
import { taskSectionLabel } from '../model/grouping/section-labels.ts'
import { groupTaskRows } from '../model/grouping/task-sections.ts'
import { useRunningPresence } from '../model/presence/running-presence.ts'
import { taskRowComparator } from '../model/task-order.ts'
import { pendingLaunchRows, type DashboardTaskRow } from '../model/task-rows.ts'
import type { TaskListView } from '../page/list-toolbar.tsx'
import { useStoredFlags } from '../panels/stored-flags.ts'
import styles from './home.module.css'

const rowsAtOnce = 50

/** Names this list among those that preview their items. */
export const homeView = 'home'

/** Everything that a person can go on with. */
export const HomeLists = (props: TasksProps) => (
  <div className={styles.lists}>
    <Tasks {...props} />
    <LooseSessions />
  </div>
)

interface TasksProps {
  view: TaskListView
  /** Chooses it. */
  toolbar: ReactNode
}

const foldedAtFirst: ReadonlySet<string> = new Set<TaskBucket>(['earlier', 'on-hold', 'later', 'done'])
const noRows: readonly DashboardTaskRow[] = []

/** All tasks, in groups. */
function Tasks({ view: { groupBy, sort, q }, toolbar }: TasksProps) {
  const t = useTranslation()
  const now = useNow()
  const [showsArchived, setShowsArchived] = useState(false)
  const { data: tasks, error } = useTasks()
  const rows = useDashboardRows() ?? noRows
  const launches = usePendingLaunches()
  const { data: repositories = [] } = useRepos()
  const { mutate: restore } = useUnarchiveTask()
  const runningPresence = useRunningPresence(rows)
  const { isCollapsed, toggle } = useStoredFlags('home', groupBy, (key) => foldedAtFirst.has(key))
  if (error) return <p role="alert">{error.message}</p>
  if (!tasks) return null

  const archived = rows.filter(({ bucket }) => bucket === 'archived')
  const repoNames = repoDisplayNames(repositories)
  const pending = pendingLaunchRows(
    launches.map(({ launch }) => launch),
    new Set(tasks.map(({ id }) => id)),
    repoNames,
    now,
  )
  const terms = searchTerms(q)
  const listed = (
    showsArchived ? archived : [...pending, ...rows.filter(({ bucket }) => bucket !== 'archived')]
  ).filter(({ title, repoText }) => termsMatch(terms, [title.toLowerCase(), repoText.toLowerCase()]))
  const sections = groupTaskRows(listed, groupBy, sort, taskRowComparator(sort), { runningPresence })
  const hasHeadings = !showsArchived && (sections.length > 1 || groupBy !== 'inbox')
  return (
    <List
      title={t(showsArchived ? 'home.archivedTasks' : 'home.tasks')}
      empty={t(
        terms.length > 0 ? 'dashboard.toolbar.nothingFound' : showsArchived ? 'home.noArchivedTasks' : 'home.noTasks',
      )}
      action={
        <>
          {rows.length > 0 && toolbar}
          {(archived.length > 0 || showsArchived) && (
            <Button
              variant="ghost"
              size="xs"
              aria-pressed={showsArchived}
              onClick={() => setShowsArchived(!showsArchived)}
            >
              {t('home.archived', { count: archived.length })}
            </Button>
          )}
        </>
      }
    >
      {sections.flatMap(({ key, items }) => [
        ...(!hasHeadings
          ? []
          : [
              <li key={key} className={styles.bucket}>
                <button type="button" aria-expanded={!isCollapsed(key)} onClick={() => toggle(key)}>
                  <ChevronRight aria-hidden className={iconClass('sm')} />
                  {taskSectionLabel(t, groupBy, key, repoNames)}
                  <span>{items.length}</span>
                </button>
              </li>,
            ]),
        ...(hasHeadings && isCollapsed(key) ? [] : items).map((row) =>
          row.pendingLaunch ? (
            <Row
              key={row.id}
              place={{ taskId: row.id }}
              title={row.title || t('sessions.action.newTask')}
              about={t(
                row.pendingLaunch.kind === 'failed'
                  ? 'taskComposer.pendingLaunch.pillFailed'
                  : 'taskComposer.pendingLaunch.pillPreparing',
              )}
              tone={row.pendingLaunch.kind === 'failed' ? 'danger' : 'working'}
              pulse={row.pendingLaunch.kind !== 'failed'}
            />
          ) : (
            <TaskRow key={row.id} row={row}>
              {showsArchived && (
                <IconButton label={t('home.restore')} onClick={() => restore({ taskId: row.id })}>
                  <ArchiveRestore aria-hidden />
                </IconButton>
              )}
            </TaskRow>
          ),
        ),
      ])}
    </List>
  )
}

const urgency = ['attention', 'danger', 'unread', 'working']

function TaskRow({ row, children }: { row: DashboardTaskRow; children: ReactNode }) {
  const t = useTranslation()
  const now = useNow()
  const { id: taskId, title: name, task, sessions, lastActivityAt: at } = row
  // What the person is most needed for stands for the task.
  const [first] = sessions.toSorted((one, other) => {
    const rank = (session: SessionRecord) => (urgency.indexOf(sessionStatusDot(session).tone ?? '') + 5) % 5
    return rank(one) - rank(other)
  })
  const status = first && sessionStatusDot(first)
  return (
    <Row
      place={{ taskId }}
      title={name}
      about={first ? agentStateLabel(t, first, now) : task.notStarted ? t('home.notStarted') : ''}
      tone={status?.tone}
      pulse={status?.pulse}
      at={Date.parse(at)}
    >
      <IconButton
        label={t('taskPreview.open', { name })}
        className={styles.previewButton}
        onClick={() => openPreviewTarget({ viewKey: homeView, itemId: taskId }, { kind: 'resources' }, name)}
      >
        <PanelRight aria-hidden />
      </IconButton>
      {children}
    </Row>
  )
}

const isLoose = ({ archived, external, scope, taskId }: SessionRecord) =>
  !taskId && !archived && !external && scope !== 'panel'
const listLoose = (sessions: readonly SessionRecord[]) => sessions.filter(isLoose)

/** Sessions that belong to no task. */
function LooseSessions() {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const [showsArchived, setShowsArchived] = useState(false)
  const now = useNow()
  const { data: sessions = [] } = useAgentSessions(listLoose)
  const { data: archived = [] } = useQuery({
    queryKey: queryKeys.archivedSessions.all(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listArchived(''),
    select: (all) => all.filter(({ taskId }) => taskId === null),
  })
  const { mutate: restore } = useRestoreArchivedSession()
  if (sessions.length + archived.length === 0) return null
  return (
    <List
      title={t(showsArchived ? 'home.archivedSessions' : 'home.sessions')}
      empty={t(showsArchived ? 'home.noArchivedSessions' : 'home.noSessions')}
      action={
        (archived.length > 0 || showsArchived) && (
          <Button
            variant="ghost"
            size="xs"
            aria-pressed={showsArchived}
            onClick={() => setShowsArchived(!showsArchived)}
          >
            {t('home.archived', { count: archived.length })}
          </Button>
        )
      }
    >
      {showsArchived
        ? archived.map(({ sessionId, label, worktreePath, archivedAt, lastActiveAt }) => (
            <li key={sessionId} className={styles.item}>
              <span className={styles.row}>
                <RowText title={label} about={baseName(worktreePath)} at={Date.parse(archivedAt ?? lastActiveAt)} />
              </span>
              <IconButton label={t('home.restore')} onClick={() => restore({ sessionId })}>
                <ArchiveRestore aria-hidden />
              </IconButton>
            </li>
          ))
        : sessions
            .toSorted((one, other) => lastActivityAt(other) - lastActivityAt(one))
            .map((session) => (
              <Row
                key={session.id}
                place={{ session: session.id }}
                title={session.label}
                about={`${agentStateLabel(t, session, now)} · ${baseName(session.worktreePath)}`}
                {...sessionStatusDot(session)}
                at={lastActivityAt(session)}
              />
            ))}
    </List>
  )
}

interface ListProps {
  title: string
  empty: string
  action: ReactNode
  children: ReactNode[]
}

function List({ title, empty, action, children }: ListProps) {
  const t = useTranslation()
  const [count, setCount] = useState(rowsAtOnce)
  const rows = children.flat()
  return (
    <section aria-label={title} className={styles.section}>
      <div className={styles.heading}>
        <h2>{title}</h2>
        {action}
      </div>
      {rows.length === 0 ? (
        <p className={styles.note}>{empty}</p>
      ) : (
        <ul className={styles.list}>{rows.slice(0, count)}</ul>
      )}
      {rows.length > count && (
        <Button variant="ghost" size="sm" onClick={() => setCount(count + rowsAtOnce)}>
          {t('home.showMore')}
        </Button>
      )}
    </section>
  )
}

interface RowTextProps {
  title: string
  about: string
  at?: number
}

function RowText({ title, about, at }: RowTextProps) {
  const t = useTranslation()
  const now = useNow()
  const { count, unit } = relativeAge(at ?? now, now)
  return (
    <>
      <TruncationTooltip content={title}>
        <span className={styles.title}>{title}</span>
      </TruncationTooltip>
      <span className={styles.about}>{about}</span>
      {at !== undefined && (
        <span className={styles.age}>
          {unit === 'now' ? t('time.justNowShort') : t(`time.${unit}Short`, { count })}
        </span>
      )}
    </>
  )
}

interface RowProps extends RowTextProps {
  /** Where the row leads: to a task, or to a session that has none. */
  place: { taskId: string } | { session: string }
  tone?: StatusDotProps['tone']
  pulse?: boolean | undefined
  /** Beside the link. */
  children?: ReactNode
}

function Row({ place, tone, pulse = false, children, ...text }: RowProps) {
  const target =
    'taskId' in place
      ? ({ to: '/task-detail/$taskId', params: place } as const)
      : ({ to: '/dashboard', search: place } as const)
  return (
    <li className={styles.item}>
      <Link {...target} className={styles.row}>
        <StatusDot aria-hidden size="sm" pulse={pulse} tone={tone} />
        <RowText {...text} />
      </Link>
      {children}
    </li>
  )
}
