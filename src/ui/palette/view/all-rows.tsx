import { useRouter } from '@tanstack/react-router'
import { CircleAlert, CircleDot, FileSearch, History, ListTodo, MessageSquareText, Plus, Server } from 'lucide-react'
import { useEffect } from 'react'
import { findAppLinks } from '#common/prompts/app-links.ts'
import { useFindTodos } from '#ui/dashboard/page/show-todos.ts'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { askOrvaneDraft, openAskOrvane } from '#ui/foundation/assistant-panel.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { showSession, showTask } from '#ui/foundation/routes/show-task.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useWindowConnection } from '#ui/remote/data/window-values.ts'
import { hostName } from '#ui/remote/settings/hosts/describe-host.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { waiting } from '#ui/shell/attention/waiting.ts'
import { usePaletteCommands, useRunCommand } from '../commands/use-palette-commands.ts'
import { usePaletteTodos } from '../files/palette-todos.ts'
import { LinkRows } from '../links/link-row-list.tsx'
import { usePaletteLink } from '../links/use-palette-link.ts'
import { rankPaletteCommands } from '../ranking/rank-commands.ts'
import { taskUseKey } from '../ranking/rank-tasks.ts'
import { isReference } from '../ranking/rank-todos.ts'
import { paletteDefaultSections, paletteQuerySections, type PaletteSectionRow } from '../ranking/sections.ts'
import { usePaletteTasks } from '../task-items.ts'
import { countUse, useUseCounts } from '../use-counts.ts'
import type { AnswerSheet } from '../answers/answer-sheet.ts'
import { AnswerButtons } from './answer-buttons.tsx'
import { CommandRow } from './command-rows.tsx'
import type { PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { PaletteGroup, PaletteRow, rowId } from './row.tsx'
import { TaskRowMenu } from './task-row-menu.tsx'
import { TodoRow } from './todo-row.tsx'

const shownCommands = 4

export function AllRows({ frame }: { frame: PaletteFrame }) {
  const { query, taskId, close, showTab, answers, setAnswerable } = frame
  const t = useTranslation()
  const router = useRouter()
  const pages = usePages()
  const hasAssistant = useFlows().assistant !== undefined
  const uses = useUseCounts()
  const report = usePageValue(waiting)
  const { live, archived, isPending } = usePaletteTasks()
  const hasQuery = query.trim() !== ''
  const todos = usePaletteTodos(hasQuery)
  const commands = usePaletteCommands()
  const run = useRunCommand(close)
  const connection = useWindowConnection()
  const machines = [
    ...(connection
      ? [{ kind: 'machine' as const, id: connection.id, title: hostName(connection), current: true }]
      : []),
    ...commands.flatMap((command) =>
      command.kind === 'remote'
        ? [{ kind: 'machine' as const, id: command.targetId, title: command.label, current: false }]
        : [],
    ),
  ]
  const findTodos = useFindTodos()
  const link = usePaletteLink(query, todos, [...live, ...archived])

  const [appLink] = findAppLinks(query)
  const linkedSessionId = appLink?.kind === 'session' ? appLink.id : undefined
  const sections = hasQuery
    ? paletteQuerySections(query, { live, archived, uses, linkedUrl: link.linkedUrl, linkedSessionId, todos })
    : paletteDefaultSections(live, report, machines, taskId, uses)
  const foundCommands = hasQuery
    ? rankPaletteCommands(query, commands, uses, { ofGroup: () => '', recent: '' }).flatMap((group) => group.commands)
    : []

  const sheets = new Map(
    sections.flatMap(({ rows }) =>
      rows.flatMap((row) => {
        const sheet = row.kind === 'waiting' ? answers.answersFor(row.row) : undefined
        return sheet ? [[row, sheet] as const] : []
      }),
    ),
  )
  // Another request makes it another row, so that no key meant for the first answers the second.
  const valueOf = (row: PaletteSectionRow) => [placeOf(row), ...askedBy(sheets.get(row))].join(':')
  const answerable = [...sheets].map(([row, sheet]) => ({ value: valueOf(row), sheet }))
  const answerableKey = JSON.stringify(answerable.map(({ value, sheet }) => [value, sheet.target, sheet.allow?.id]))
  useEffect(() => {
    setAnswerable(answerable)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the rows are made anew by each render
  }, [setAnswerable, answerableKey])
  useEffect(() => () => setAnswerable([]), [setAnswerable])

  const open = (id: string, sessionId?: string) => {
    countUse(taskUseKey(id))
    close()
    void showTask(router, { taskId: id, ...(sessionId !== undefined && { sessionId }) })
  }
  const taskMenu = (value: string, id: string) => (
    <TaskRowMenu rowId={rowId(value)} taskId={id} answers={answers} onOpen={() => open(id)} onClose={close} />
  )
  const drawRow = (row: PaletteSectionRow) => {
    const value = valueOf(row)
    switch (row.kind) {
      case 'waiting': {
        const { title, word, detail, sessionId, taskId: waitingId, terminalId } = row.row
        const sheet = sheets.get(row)
        return (
          <PaletteRow
            key={value}
            value={value}
            icon={
              row.row.reason === 'unread' ? (
                <MessageSquareText aria-hidden className={iconClass()} />
              ) : (
                <CircleAlert aria-hidden className={iconClass(undefined, styles.waiting)} />
              )
            }
            title={title}
            detail={sheet?.what ?? (detail || word)}
            controls={
              sheet ? (
                <AnswerButtons
                  sheet={sheet}
                  task={title}
                  session={answers.sessionNameOf(sheet)}
                  onAnswer={(answer) => void answers.answer(sheet, answer)}
                />
              ) : (
                waitingId && taskMenu(value, waitingId)
              )
            }
            onChoose={() => {
              close()
              if (sessionId) void showSession(router, { taskId: waitingId, sessionId })
              else void showTask(router, { taskId: waitingId!, ...(terminalId && { terminalId }) })
            }}
          />
        )
      }
      case 'task':
      case 'recent':
        return (
          <PaletteRow
            key={value}
            value={value}
            icon={
              row.kind === 'recent' ? (
                <History aria-hidden className={iconClass()} />
              ) : (
                <ListTodo aria-hidden className={iconClass()} />
              )
            }
            title={row.title}
            indices={row.kind === 'task' ? row.indices : []}
            detail={[row.detail, row.item.task.status === 'archived' && t('goToAll.archived')]
              .filter(Boolean)
              .join(' · ')}
            controls={taskMenu(value, row.taskId)}
            onChoose={() => open(row.taskId, row.kind === 'task' ? row.sessionId : undefined)}
          />
        )
      case 'todo':
        return <TodoRow key={value} value={value} entry={row.entry} indices={row.indices} onClose={close} />
      case 'machine':
        return (
          <PaletteRow
            key={value}
            value={value}
            icon={<Server aria-hidden className={iconClass()} />}
            title={row.title}
            detail={row.current && t('remote.chip.status.connected')}
            onChoose={() => {
              const way = commands.find((command) => command.kind === 'remote' && command.targetId === row.id)
              if (way) run(way, { recent: false, queried: false })
              else close()
            }}
          />
        )
    }
  }

  return (
    <>
      {isPending && <LoadingStatus label={t('common.loading')} />}
      <LinkRows link={link} onClose={close} />
      {sections.map(({ id, rows, more }) => (
        <PaletteGroup key={id} heading={t(`goToAll.section.${id}`)} more={more}>
          {rows.map(drawRow)}
        </PaletteGroup>
      ))}
      {foundCommands.length > 0 && (
        <PaletteGroup heading={t('goToFile.tab.commands')} more={Math.max(foundCommands.length - shownCommands, 0)}>
          {foundCommands.slice(0, shownCommands).map((command) => (
            <CommandRow
              key={command.key}
              command={command}
              onRun={() => run(command, { recent: false, queried: true })}
              onChangeShortcut={frame.changeShortcut}
            />
          ))}
        </PaletteGroup>
      )}
      {hasQuery && (
        <PaletteGroup>
          <PaletteRow
            value="search-files"
            icon={<FileSearch aria-hidden className={iconClass()} />}
            title={t('goToFile.task.searchFiles', { query: query.trim() })}
            onChoose={() => showTab('files')}
          />
          <PaletteRow
            value="search-chats"
            icon={<MessageSquareText aria-hidden className={iconClass()} />}
            title={t('goToAll.searchChats', { query: query.trim() })}
            onChoose={() => showTab('transcripts')}
          />
          {findTodos && isReference(query) && (
            <PaletteRow
              value="find-in-todos"
              icon={<CircleDot aria-hidden className={iconClass()} />}
              title={t('goToAll.findInTodo', { ref: query.trim() })}
              onChoose={() => {
                close()
                findTodos(query.trim())
              }}
            />
          )}
          {pages.has('launcher') && (
            <PaletteRow
              value="new-task"
              icon={<Plus aria-hidden className={iconClass()} />}
              title={t('goToFile.task.newTask', { query: query.trim() })}
              onChoose={() => {
                close()
                openLauncher('scratch', { prompt: query.trim() })
              }}
            />
          )}
          {hasAssistant && (
            <PaletteRow
              value="ask-orvane"
              icon={<Mascot mood="idle" size={16} reducedMotion tickle={false} />}
              title={t('goToFile.task.askOrvane', { query: query.trim() })}
              onChoose={() => {
                close()
                const draft = sessionDrafts.draftOf(askOrvaneDraft)
                // What was begun there stays.
                draft.setText([draft.read().text.trim(), query.trim()].filter(Boolean).join('\n\n'))
                openAskOrvane({ sessionId: null })
              }}
            />
          )}
        </PaletteGroup>
      )}
    </>
  )
}

const askedBy = (sheet: AnswerSheet | undefined): string[] => {
  if (!sheet) return []
  return [sheet.target.kind === 'permission' ? sheet.target.requestId : sheet.target.approval.id]
}

function placeOf(row: PaletteSectionRow): string {
  switch (row.kind) {
    case 'waiting':
      return `waiting:${row.row.taskId ?? ''}:${row.row.sessionId ?? ''}:${row.row.terminalId ?? ''}`
    case 'todo':
      return `todo:${row.entry.item.id}`
    case 'machine':
      return `machine:${row.id ?? ''}`
    default:
      return `task:${row.taskId}`
  }
}
