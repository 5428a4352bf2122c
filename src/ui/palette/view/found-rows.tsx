/*
 * Shows what the typed text finds across tasks, to-dos and commands, led by the rows of a link if
 * the text holds one. The text is first read as a link, whose key also steers the search of
 * archived tasks; live and archived tasks together then resolve the link and fill the sections.
 * Commands follow, cut to a few, and `TextActions` closes the list with things to do with the text
 * itself. React keys come from `useReusedKeys`, which lets rows of a new text take over existing
 * elements.
 */
import { CircleDot, FileSearch, ListTodo, MessageSquareText, Plus } from 'lucide-react'
import { useMemo } from 'react'
import { findAppLinks } from '#common/prompts/app-links.ts'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useFindTodos } from '#ui/dashboard/page/show-todos.ts'
import { askOrvaneDraft, openAskOrvane } from '#ui/foundation/assistant-panel.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { LinkRows } from '../links/link-row-list.tsx'
import { usePaletteLink, useTypedLink } from '../links/use-palette-link.ts'
import { rankPaletteCommands } from '../ranking/rank-commands.ts'
import { readReference } from '#common/task-query/references.ts'
import { paletteQuerySections, type FoundRow } from '../ranking/sections.ts'
import { useArchivedPaletteTasks } from '../task-items.ts'
import type { PaletteSources } from './all-rows.tsx'
import { CommandRow } from './command-rows.tsx'
import { usePaletteQuery, useResultsKey, type PaletteFrame } from './frame.ts'
import { PaletteGroup, PaletteRow } from './row.tsx'
import { TaskRow } from './task-row.tsx'
import { TodoRow } from './todo-row.tsx'

/**
 * Further commands appear only as a count: of 11 found, 4 are drawn and `more` is 7.
 */
const shownCommands = 4

/** The icons of the rows. They stay while the words beside them change. */
const icons = {
  task: <ListTodo aria-hidden className={iconClass()} />,
  files: <FileSearch aria-hidden className={iconClass()} />,
  chats: <MessageSquareText aria-hidden className={iconClass()} />,
  todos: <CircleDot aria-hidden className={iconClass()} />,
  newTask: <Plus aria-hidden className={iconClass()} />,
  assistant: <Mascot mood="idle" size={16} reducedMotion tickle={false} />,
}

/** What the typed text finds everywhere, and what else could be done with it. */
export function FoundRows({ frame, sources }: { frame: PaletteFrame; sources: PaletteSources }) {
  const { close, changeShortcut } = frame
  const { tasks, todos, commands, uses, run } = sources
  const t = useTranslation()
  const query = usePaletteQuery()
  const typedLink = useTypedLink(query)
  const { linkedKey } = typedLink
  // The order of these hooks follows their data: the archive search needs the link's key, and the
  // link in turn needs the archived tasks. `isPending` is taken out here so that the rest can be
  // spread into the sections below.
  const { isPending: awaitsArchive, ...archive } = useArchivedPaletteTasks(query, linkedKey, uses)
  const link = usePaletteLink(typedLink, todos, [...tasks.live, ...archive.archived])
  // The link's own row comes first once it is known, and Enter waits for it.
  const isLinkPending = link.pending || (typedLink.target !== undefined && awaitsArchive)
  // Once settled, the key is made of the ids of the link rows. A link row that comes or goes under
  // an unchanged text thus changes the key, and with it the `resetKey` of the list.
  useResultsKey(frame, isLinkPending ? 'stale' : link.rows.map(({ id }) => id).join())
  // Only the first app link in the text counts, and only if it points to a session.
  const [appLink] = findAppLinks(query)
  const linkedSessionId = appLink?.kind === 'session' ? appLink.id : undefined
  const sections = paletteQuerySections(query, {
    live: tasks.live,
    ...archive,
    uses,
    linkedKey,
    linkedSessionId,
    todos,
  })
  // All commands are given the same heading, as the palette shows them as one group here; only the
  // first group is read. With no group at all, `found` is undefined and the list below is empty.
  const [found] = rankPaletteCommands(query, commands, uses, { ofGroup: () => '', recent: '' })
  const foundCommands = found?.commands ?? []
  // The groups are passed in the order in which they are drawn, sections before commands, because
  // the hook treats the very first value differently.
  const keyOf = useReusedKeys(query, [
    ...sections.map(({ rows }) => rows.map(valueOf)),
    foundCommands.slice(0, shownCommands).map(({ key }) => key),
  ])
  return (
    <>
      {tasks.isPending && <LoadingStatus label={t('common.loading')} />}
      <LinkRows link={link} onClose={close} />
      {sections.map(({ id, rows, more }) => (
        <PaletteGroup key={id} heading={t(`goToAll.section.${id}`)} more={more}>
          {rows.map((row) =>
            row.kind === 'task' ? (
              <TaskRow
                key={keyOf(valueOf(row))}
                row={row}
                icon={icons.task}
                indices={row.indices}
                sessionId={row.sessionId}
                frame={frame}
              />
            ) : (
              <TodoRow
                key={keyOf(valueOf(row))}
                value={valueOf(row)}
                entry={row.entry}
                indices={row.indices}
                onClose={close}
              />
            ),
          )}
        </PaletteGroup>
      ))}
      {foundCommands.length > 0 && (
        <PaletteGroup heading={t('goToFile.tab.commands')} more={Math.max(foundCommands.length - shownCommands, 0)}>
          {foundCommands.slice(0, shownCommands).map((command) => (
            <CommandRow
              key={keyOf(command.key)}
              command={command}
              onRun={() => run(command)}
              onChangeShortcut={changeShortcut}
            />
          ))}
        </PaletteGroup>
      )}
      <TextActions text={query.trim()} frame={frame} />
    </>
  )
}

/**
 * The prefix keeps a task and a to-do with the same id apart. It serves both as the row's value
 * and as the input of `keyOf`, so the two must not drift apart.
 */
const valueOf = (row: FoundRow) => (row.kind === 'task' ? `task:${row.taskId}` : `todo:${row.entry.item.id}`)

/**
 * Rows that come with another text take over the elements of those before, which is far less work for the browser. The
 * first one doesn't, because a screen reader may not announce a highlight that stays on its element. Nor does what comes later
 * for the same text: an open menu, or a press of the mouse, must not pass to another row.
 */
function useReusedKeys(text: string, groups: readonly (readonly string[])[]): (value: string) => string | number {
  // Each value is mapped to its place within its own group, and `slice(1)` leaves out the first
  // row overall. For the groups `a, b` and `x`, the keys are `a` itself, 1 for `b` and 0 for `x`.
  // If the next text finds `c, d` and `y`, then `d` takes over the element of `b`, and `y` that of
  // `x`, while `c` gets a new one. Equal numbers in two groups don't clash, since React compares
  // keys among siblings only.
  const places = useMemo(
    () => new Map(groups.flatMap((values) => values.map((value, place) => [value, place] as const)).slice(1)),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- only the first rows of a text take over others
    [text],
  )
  // A value that arrived after the first render of this text is not in the map and falls back to
  // its own string, which gives it a fresh element.
  return (value) => places.get(value) ?? value
}

/**
 * The two search rows are there for any text. The others depend on a to-do finder and a readable
 * reference, on the launcher page, or on an assistant. `showTab` is called without a text, so the
 * typed one stays in the field and is searched in the new tab.
 */
function TextActions({ text, frame: { close, showTab } }: { text: string; frame: PaletteFrame }) {
  const t = useTranslation()
  const pages = usePages()
  const findTodos = useFindTodos()
  const hasAssistant = useFlows().assistant !== undefined
  return (
    <PaletteGroup>
      <PaletteRow
        value="search-files"
        icon={icons.files}
        title={t('goToFile.task.searchFiles', { query: text })}
        onChoose={() => showTab('files')}
      />
      <PaletteRow
        value="search-chats"
        icon={icons.chats}
        title={t('goToAll.searchChats', { query: text })}
        onChoose={() => showTab('transcripts')}
      />
      {findTodos && readReference(text) && (
        <PaletteRow
          value="find-in-todos"
          icon={icons.todos}
          title={t('goToAll.findInTodo', { ref: text })}
          onChoose={() => {
            close()
            findTodos(text)
          }}
        />
      )}
      {pages.has('launcher') && (
        <PaletteRow
          value="new-task"
          icon={icons.newTask}
          title={t('goToFile.task.newTask', { query: text })}
          onChoose={() => {
            close()
            openLauncher('scratch', { prompt: text })
          }}
        />
      )}
      {hasAssistant && (
        <PaletteRow
          value="ask-orvane"
          icon={icons.assistant}
          title={t('goToFile.task.askOrvane', { query: text })}
          onChoose={() => {
            close()
            // A draft of `Fix login` and a typed `add a test` become two paragraphs with a blank
            // line between them. An empty draft is filtered out, so the text then stands alone
            // without leading line breaks.
            const draft = sessionDrafts.draftOf(askOrvaneDraft)
            // What was begun there stays.
            draft.setText([draft.read().text.trim(), text].filter(Boolean).join('\n\n'))
            // The panel is opened after the draft has been written, so the text is already in
            // place.
            openAskOrvane({ sessionId: null })
          }}
        />
      )}
    </PaletteGroup>
  )
}
