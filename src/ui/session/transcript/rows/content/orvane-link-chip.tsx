/*
 * Turns the address of a task, session or note into a link that shows the target's current name.
 * The kind in the address picks a component that loads the target with its own hooks and passes
 * it, with rows for the tooltip, to `NamedLink`. That one draws a plain link while the target has
 * no name, and otherwise a chip or the link's own text with a tooltip. Clicks go to `openAppLink`
 * in each form.
 */
import { FileText, Layers, MessageSquare } from 'lucide-react'
import { useCallback, type MouseEvent, type ReactNode } from 'react'
import type { AppLinkKind } from '#common/prompts/app-links.ts'
import { parseEntityLink } from '#common/links/entity-link.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { KeyValueTable, type TipDetail } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { openAppLink } from '#ui/foundation/links/open-app-link.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { AddressName } from './address-name.tsx'
import styles from './app-links.module.css'
import { linkTargetName, type LinkTarget } from '#ui/work/links/link-target.ts'
import { useLinkedNote, useLinkedSession } from './linked-entities.ts'
import { trackPointerClientRect } from '#ui/work/links/track-pointer-client-rect.ts'

interface OrvaneLinkChipProps {
  url: string
  title?: string | undefined
  /** The link has a text of its own, so that only the tooltip names the target. */
  hasOwnText: boolean
  children: ReactNode
}

/** A link to a task, session or note, as a chip with the target's current name. */
export function OrvaneLinkChip(props: OrvaneLinkChipProps) {
  const link = parseEntityLink(props.url)
  // An address that names no entity leaves just the children, without a link.
  if (!link) return props.children
  // Each kind has its own component because each calls different hooks, which can't be chosen by a
  // condition within one component.
  const Chip = chips[link.kind]
  return <Chip {...props} id={link.id} />
}

type ChipProps = OrvaneLinkChipProps & { id: string }

function TaskChip({ id, ...link }: ChipProps) {
  const t = useTranslation()
  const now = useNow()
  const { data: task } = useTask(id)
  // The target is passed on even before the task is loaded; `NamedLink` then falls back to the
  // text from the message.
  return (
    <NamedLink
      {...link}
      kind="task"
      target={{ kind: 'task', task: task ?? undefined }}
      rows={[{ label: t('chat.orvaneLink.changed'), value: messageAgeText(t, task?.updatedAt, now) }]}
    />
  )
}

function SessionChip({ id, ...link }: ChipProps) {
  const t = useTranslation()
  const { session, archived, taskId } = useLinkedSession(id)
  // The task's id comes out of the session's lookup, so the status and the task's row can appear
  // later than the session's name.
  const { data: task } = useTask(taskId)
  return (
    <NamedLink
      {...link}
      kind="session"
      target={{ kind: 'session', session, archived, taskStatus: task?.status }}
      rows={[
        { label: t('chat.orvaneLink.agent'), value: session?.adapterName },
        { label: t('chat.orvaneLink.task'), value: task?.name },
      ]}
    />
  )
}

function NoteChip({ id, ...link }: ChipProps) {
  const t = useTranslation()
  const now = useNow()
  const { note, taskId } = useLinkedNote(id)
  const { data: task } = useTask(taskId)
  // `URL.parse` gives null for a malformed address where `new URL` would throw. That case and an
  // absent parameter both end as undefined, while `?section=goals` gives `goals`.
  const section = URL.parse(link.url)?.searchParams.get('section') ?? undefined
  return (
    <NamedLink
      {...link}
      kind="note"
      target={{ kind: 'note', note, section, untitled: t('taskDetail.note.untitled') }}
      rows={[
        { label: t('chat.orvaneLink.task'), value: task?.name },
        { label: t('chat.orvaneLink.changed'), value: messageAgeText(t, note?.updatedAt, now) },
      ]}
    />
  )
}

/**
 * The keys here and in `icons` are the kinds of links, so a new kind needs an entry in both.
 */
const chips = { task: TaskChip, session: SessionChip, note: NoteChip }
const icons = { task: Layers, session: MessageSquare, note: FileText }

interface NamedLinkProps extends OrvaneLinkChipProps {
  kind: AppLinkKind
  target: LinkTarget
  /**
   * Rows may come without a value, for example while the task is loading; the tooltip leaves them
   * out.
   */
  rows: readonly TipDetail[]
}

function NamedLink({ url, title, hasOwnText, children, kind, target, rows }: NamedLinkProps) {
  const t = useTranslation()
  // The callback must stay the same between renders, or React would detach the ref and attach it
  // again each time. What the tracker returns serves React as the cleanup for when the link goes
  // away.
  const attach = useCallback((link: HTMLElement | null) => (link ? trackPointerClientRect(link) : undefined), [])
  const named = linkTargetName(target)
  const Icon = icons[kind]
  const open = (event: MouseEvent) => {
    // The real address stays on the link, so that the browser can still show or copy it, but a
    // click must not load it as a page.
    event.preventDefault()
    openAppLink(url)
  }
  // Covers a target that is still loading as well as one that can't be found. The link works all
  // the same, without a tooltip.
  if (!named) {
    return (
      <a href={url} title={title} onClick={open}>
        {children}
      </a>
    )
  }
  // A link with its own text keeps it, and only that form is tracked by `attach`. The chip drops
  // the children in favour of the icon and the name, with a prefix for archived targets.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {hasOwnText ? (
          <a ref={attach} href={url} onClick={open}>
            {children}
          </a>
        ) : (
          <a href={url} className={styles.chip} onClick={open}>
            <Icon aria-hidden className={iconClass('sm')} />
            <AddressName address={url}>
              {named.archived && `${t('chat.orvaneLink.archived')}: `}
              {named.name}
            </AddressName>
          </a>
        )}
      </TooltipTrigger>
      <TooltipContent size="card">
        <LinkRowTip title={title} name={named.name} rows={rows} />
      </TooltipContent>
    </Tooltip>
  )
}

/** `title` is the title that the markdown link has. */
const LinkRowTip = ({
  title,
  name,
  rows,
}: {
  title?: string | undefined
  name: string
  rows: readonly TipDetail[]
}) => <KeyValueTable title={name} hint={title} layout="table" details={rows.filter(({ value }) => Boolean(value))} />
