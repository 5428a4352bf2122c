/*
 * Fills the palette before anything is typed: requests that wait, machines and recent tasks, in
 * sections. Waiting rows are paired with an answer sheet where there is one, and these pairs are
 * reported up through `setAnswerable`, so that Palette can answer the highlighted row by key. The
 * same sheets feed the answer buttons on the rows. Both ways end in `answers.answer`. Rows are
 * identified by `valueOf`, which must give the same string for the drawn row and for the reported
 * pair.
 */
import { useRouter } from '@tanstack/react-router'
import { CircleAlert, History, MessageSquareText, Server } from 'lucide-react'
import { useEffect } from 'react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { showSession, showTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useWindowConnection } from '#ui/remote/data/window-values.ts'
import { hostName } from '#ui/remote/settings/hosts/describe-host.ts'
import { waiting } from '#ui/shell/attention/waiting.ts'
import { requestIdOf } from '#ui/session/answers/answer-sheet.ts'
import { paletteDefaultSections, type FirstRow, type MachineRow } from '../ranking/sections.ts'
import type { PaletteSources } from './all-rows.tsx'
import { AnswerButtons } from './answer-buttons.tsx'
import type { PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { PaletteGroup, PaletteRow, rowId } from './row.tsx'
import { TaskRowMenu } from './task-row-menu.tsx'
import { TaskRow, useOpenTask } from './task-row.tsx'

/** What waits, the machines and the recent tasks, before anything is typed. */
export function FirstRows({ frame, sources }: { frame: PaletteFrame; sources: PaletteSources }) {
  const { taskId, close, answers, setAnswerable } = frame
  const { tasks, commands, uses, run } = sources
  const t = useTranslation()
  const router = useRouter()
  const openTask = useOpenTask(close)
  const report = usePageValue(waiting)
  const connection = useWindowConnection()
  // The machine this window is connected to comes first and is marked as current; the `remote`
  // commands add the others. Connected to A with a command for B, the list is A, then B.
  const machines: MachineRow[] = [
    ...(connection
      ? [{ kind: 'machine' as const, id: connection.id, title: hostName(connection), current: true }]
      : []),
    ...commands.flatMap((command) =>
      command.kind === 'remote'
        ? [{ kind: 'machine' as const, id: command.targetId, title: command.label, current: false }]
        : [],
    ),
  ]
  const sections = paletteDefaultSections(tasks.live, report, machines, taskId, uses)

  // The keys are the row objects themselves, so a lookup works only with rows of this render's
  // `sections`. A waiting row without an answer sheet gets no entry.
  const sheets = new Map(
    sections.flatMap(({ rows }) =>
      rows.flatMap((row) => {
        const sheet = row.kind === 'waiting' ? answers.answersFor(row.row) : undefined
        return sheet ? [[row, sheet] as const] : []
      }),
    ),
  )
  // Another request makes it another row, so that no key meant for the first answers the second.
  const valueOf = (row: FirstRow) => {
    // Task `t1`, session `s1` and request `r7`, with no terminal, give `waiting:t1:s1::r7`. When
    // `r8` follows in the same session, both the key and the element id change.
    const sheet = sheets.get(row)
    return sheet ? `${placeOf(row)}:${requestIdOf(sheet)}` : placeOf(row)
  }
  const answerable = [...sheets].map(([row, sheet]) => ({ value: valueOf(row), sheet }))
  // `answerable` is a new array on each render, so the effect depends on this string instead. A
  // new list is reported when a row's value, the target of its sheet or the id of its allow answer
  // changes.
  const answerableKey = JSON.stringify(answerable.map(({ value, sheet }) => [value, sheet.target, sheet.allow?.id]))
  useEffect(() => {
    setAnswerable(answerable)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the rows are made anew by each render
  }, [setAnswerable, answerableKey])
  // This is an effect of its own so that the list is emptied only when the rows go away, not
  // between two reports. Palette then has no request left to answer by key.
  useEffect(() => () => setAnswerable([]), [setAnswerable])

  // `index` is the position within the section, as passed by `rows.map`, and not within the whole
  // list.
  const drawRow = (row: FirstRow, index: number) => {
    const value = valueOf(row)
    switch (row.kind) {
      // What the request asks for is shown before the row's own detail, and its word comes last.
      // The controls are the answer buttons if there is a sheet, otherwise the task menu, and
      // nothing for a row that has no task either.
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
                  index={index}
                  task={title}
                  session={answers.sessionNameOf(sheet)}
                  onAnswer={(answer) => void answers.answer(sheet, answer)}
                />
              ) : (
                waitingId && (
                  <TaskRowMenu
                    rowId={rowId(value)}
                    taskId={waitingId}
                    answers={answers}
                    onOpen={() => openTask(waitingId)}
                    onClose={close}
                  />
                )
              )
            }
            onChoose={() => {
              close()
              // With a session the row leads there; otherwise it opens the task, at the waiting
              // terminal if one is named. The `!` relies on a row without a session having a task.
              if (sessionId) void showSession(router, { taskId: waitingId, sessionId })
              else void showTask(router, { taskId: waitingId!, ...(terminalId && { terminalId }) })
            }}
          />
        )
      }
      case 'recent':
        return <TaskRow key={value} row={row} icon={<History aria-hidden className={iconClass()} />} frame={frame} />
      case 'machine':
        return (
          <PaletteRow
            key={value}
            value={value}
            icon={<Server aria-hidden className={iconClass()} />}
            title={row.title}
            detail={row.current && t('remote.chip.status.connected')}
            onChoose={() => {
              // Machines are reached through the same `remote` command that the command list runs.
              // If no command has the row's id, there is nowhere to go and the palette just
              // closes.
              const way = commands.find((command) => command.kind === 'remote' && command.targetId === row.id)
              if (way) run(way)
              else close()
            }}
          />
        )
    }
  }

  // The spinner stands beside the sections and doesn't replace them, so requests and machines can
  // be used while the tasks still load.
  return (
    <>
      {tasks.isPending && <LoadingStatus label={t('common.loading')} />}
      {sections.map(({ id, rows, more }) => (
        <PaletteGroup key={id} heading={t(`goToAll.section.${id}`)} more={more}>
          {rows.map(drawRow)}
        </PaletteGroup>
      ))}
    </>
  )
}

/**
 * Names a row by where it leads. Missing parts keep their colons, so a lone session `x` gives
 * `waiting::x:` and a lone task `x` gives `waiting:x::`. The footer of Palette looks for the
 * `task:` and `waiting:` beginnings in the row ids, so a change here must be made there too.
 */
function placeOf(row: FirstRow): string {
  switch (row.kind) {
    case 'waiting':
      return `waiting:${row.row.taskId ?? ''}:${row.row.sessionId ?? ''}:${row.row.terminalId ?? ''}`
    case 'machine':
      return `machine:${row.id ?? ''}`
    case 'recent':
      return `task:${row.taskId}`
  }
}
