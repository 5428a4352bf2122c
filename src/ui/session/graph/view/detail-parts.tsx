/*
 * Provides the pieces from which details of a graph node are put together: a titled section, a
 * coloured dot for its state, a line on its activity, and lists of sessions, resources and files.
 * The lists wrap themselves in `DetailSection`. They and the activity line render nothing when
 * they have nothing to tell, so a parent can place them without checking first. What happens on a
 * press is left to the callbacks.
 */
import type { CSSProperties, ReactNode } from 'react'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { resourceRowModel } from '#ui/work/rows/resource-rows.tsx'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import type { AgentGraph, AgentGraphNode } from '../model/graph.ts'
import { pulses, type Pulse } from '../model/pulse.ts'
import styles from './graph.module.css'

interface DetailSectionProps {
  title: string
  /**
   * A count of 0 is still shown; only undefined leaves it out.
   */
  count?: number
  icon?: IconComponent
  children: ReactNode
}

export const DetailSection = ({ title, count, icon: Icon, children }: DetailSectionProps) => (
  <section className={styles.section}>
    <h3>
      {Icon && <Icon aria-hidden className={iconClass('sm')} />}
      {title}
      {count !== undefined && <span>{count}</span>}
    </h3>
    {children}
  </section>
)

/**
 * The colour is handed to the stylesheet as the custom property `--pulse`, which the type of
 * React's `style` doesn't know, hence the cast. Screen readers skip the dot, so a state that
 * matters needs words beside it.
 */
export const PulseDot = ({ pulse }: { pulse: Pulse }) => (
  <span aria-hidden className={styles.dot} style={{ '--pulse': pulses[pulse].colour } as CSSProperties} />
)

interface ActivityLineProps {
  node: Pick<AgentGraphNode, 'lastActivityAt' | 'failures'>
  sampledAt: number
}

/**
 * A missing failure count is taken as 0. The separating dot appears only if there is both a time
 * and a failure to show.
 */
export function NodeActivityLine({ node: { lastActivityAt, failures = 0 }, sampledAt }: ActivityLineProps) {
  const t = useTranslation()
  if (lastActivityAt === undefined && failures === 0) return null
  return (
    <p className={styles.muted}>
      {lastActivityAt !== undefined &&
        `${t('agentGraph.detail.lastActivity')} ${formatAge(t, lastActivityAt, sampledAt)}`}
      {lastActivityAt !== undefined && failures > 0 && ' · '}
      {failures > 0 && (
        <span className={styles.danger}>{t('agentGraph.detail.failedCallsCount', { count: failures })}</span>
      )}
    </p>
  )
}

interface TaskSessionsProps {
  graph: AgentGraph
  nodeId: string
  /**
   * Without it, the rows are plain text instead of buttons.
   */
  onSelect?: (id: string) => void
}

export function TaskSessionsSection({ graph, nodeId, onSelect }: TaskSessionsProps) {
  const t = useTranslation()
  // A child id that `byId` doesn't know is dropped, because `flatMap` adds nothing for an empty
  // array.
  const sessions = (graph.childrenOf.get(nodeId) ?? []).flatMap((id) => graph.byId.get(id) ?? [])
  if (sessions.length === 0) return null
  return (
    <DetailSection title={t('agentGraph.detail.sessions')} count={sessions.length}>
      <ul className={styles.rows}>
        {sessions.map(({ id, label, pulse }) => {
          const row = (
            <>
              <PulseDot pulse={pulse} />
              <span>{label}</span>
              <span style={{ color: pulses[pulse].colour }}>{t(pulses[pulse].label)}</span>
            </>
          )
          return (
            <li key={id}>
              {onSelect ? (
                <button type="button" className={styles.row} onClick={() => onSelect(id)}>
                  {row}
                </button>
              ) : (
                <div className={styles.row}>{row}</div>
              )}
            </li>
          )
        })}
      </ul>
    </DetailSection>
  )
}

/**
 * Rows here are built without repo names, and one shared empty map saves making a new one for each
 * row.
 */
const noRepoNames: ReadonlyMap<string, string> = new Map()

export function TaskResourcesSection({ taskId }: { taskId: string }) {
  const t = useTranslation()
  // Until the resources have loaded, the empty default keeps the section hidden.
  const { data: resources = [] } = useTaskResources(taskId)
  if (resources.length === 0) return null
  return (
    <DetailSection title={t('agentGraph.detail.resources')} count={resources.length}>
      <ul className={styles.rows}>
        {resources.map((resource) => {
          const { icon, name, meta } = resourceRowModel(resource, { t, repoNames: noRepoNames })
          return (
            <li key={resource.id} className={styles.row}>
              {icon}
              <span title={name}>{name}</span>
              {meta && <span className={styles.meta}>{meta}</span>}
            </li>
          )
        })}
      </ul>
    </DetailSection>
  )
}

interface NodeFilesProps {
  paths: readonly string[]
  onOpen: (path: string) => void
}

/** Lists the files of a node, grouped by folder. */
export function NodeFilesSection({ paths, onOpen }: NodeFilesProps) {
  const t = useTranslation()
  if (paths.length === 0) return null
  // Cuts each path at its last slash or backslash, so `src/ui/a.ts` falls under `src/ui`. For a
  // bare `a.ts` the search gives -1, which `Math.max` turns into 0, and the file lands in a group
  // with an empty name that gets no heading.
  const folders = Map.groupBy(paths, (path) => path.slice(0, Math.max(path.search(/[\\/][^\\/]*$/), 0)))
  return (
    <DetailSection title={t('agentGraph.detail.files')} count={paths.length}>
      {[...folders].map(([folder, files]) => (
        <div key={folder} className={styles.folder}>
          {folder && <span title={folder}>{folder}</span>}
          {files.map((path) => (
            <button key={path} type="button" title={path} className={styles.row} onClick={() => onOpen(path)}>
              <span />
              <span>{path.slice(folder.length).replace(/^[\\/]/, '')}</span>
            </button>
          ))}
        </div>
      ))}
    </DetailSection>
  )
}
