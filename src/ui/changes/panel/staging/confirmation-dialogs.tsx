/*
 * Shows the questions that a staging action needs answered before it goes on. A question's data
 * waits in a named slot of the shared pending state; ConfirmationDialogs picks the slots that its
 * own panel has filled and mounts a component for each. That component turns the data into texts,
 * and on a yes it first clears the slot and then hands the stored data to the service, or for the
 * amend question to the callback in the data. The dialogs keep no open flag: a filled slot is an
 * open dialog, and closing one means emptying its slot.
 */
import type { ReactNode } from 'react'
import { ConfirmDialog, type ConfirmDialogProps } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { nameOfPath } from '#ui/changes/tree/model/path-order.ts'
import { binName } from './result-texts.ts'
import type { StagingService } from './staging-service.ts'
import type { PendingConfirmations, QuestionName, Questions } from './working-tree-state.ts'

interface QuestionProps<Name extends QuestionName> {
  service: StagingService
  /**
   * The data as it was stored when the question was asked. The name parameter ties its shape to
   * the slot, so a component can't be given the data of another question.
   */
  data: Questions[Name]
  close: () => void
}

/**
 * The two props left out are set by Question: whatever is mounted is open, and closing goes
 * through the slot.
 */
type Asked = Omit<ConfirmDialogProps, 'open' | 'onClose'>

/** The questions of one panel, each until it is answered. */
export function ConfirmationDialogs({
  service,
  owner,
  pending,
}: {
  service: StagingService
  owner: string
  pending: PendingConfirmations
}) {
  // Gives the props for one question, or null when its slot is empty or was filled by another
  // panel. Without the owner check, each panel that shares the state would show the same dialog.
  const own = <Name extends QuestionName>(name: Name): QuestionProps<Name> | null => {
    const slot = pending[name]
    return slot?.owner === owner
      ? { service, data: slot.data as Questions[Name], close: () => service.ask(name, null) }
      : null
  }
  // The variables pair with the names by position, so both lists must keep the same order. Each
  // call passes a literal name, which gives each variable the data type of its own question.
  const [discard, remove, resolve, replace, amend, trashFailed] = [
    own('discard'),
    own('delete'),
    own('resolve'),
    own('replace'),
    own('amend'),
    own('trashFailed'),
  ]
  // Slots are independent of each other, so questions with different names can be up together,
  // while a new question of the same name takes the place of the old one.
  return (
    <>
      {discard && <DiscardQuestion {...discard} />}
      {remove && <DeleteQuestion {...remove} />}
      {resolve && <ResolveQuestion {...resolve} />}
      {replace && <ReplaceQuestion {...replace} />}
      {amend && <AmendQuestion {...amend} />}
      {trashFailed && <TrashFailedQuestion {...trashFailed} />}
    </>
  )
}

/**
 * Wraps the dialog for questions where dismissing needs no answer beyond clearing the slot. The
 * asked props are spread first, so the fixed ones after them win.
 */
const Question = ({ close, onConfirm, ...asked }: Asked & { close: () => void }) => (
  <ConfirmDialog
    {...asked}
    open
    onClose={close}
    onConfirm={() => {
      // Closing comes first and the action isn't awaited, so the dialog doesn't stay up while git
      // works. A trashFailed question that the action raises later finds its slot free.
      close()
      onConfirm()
    }}
  />
)

/**
 * The highest number of files still listed by name: four are named, five become a count.
 */
const mostNames = 4

/** Names the files, while they are few. */
function FileNames({ paths }: { paths: readonly string[] }): ReactNode {
  const t = useTranslation()
  if (paths.length > mostNames) return <strong>{t('changesOverlay.filesCount', { count: paths.length })}</strong>
  // The formatter returns names and separators as separate parts, so that just the names turn bold
  // while the locale picks the commas and the "and". Three names in English give five parts: name,
  // comma, name, comma with "and", name. A single file keeps its full path, since there is room
  // for it.
  const parts = new Intl.ListFormat(t.locale, { type: 'conjunction' }).formatToParts(
    paths.length === 1 ? paths : paths.map(nameOfPath),
  )
  // The position serves as the key because two files from different folders could have the same
  // name.
  return parts.map(({ type, value }, at) => (type === 'element' ? <strong key={at}>{value}</strong> : value))
}

/**
 * Looked up by the kind in the facts, so a new DiscardKind needs its three texts here.
 */
const discardTexts = {
  all: { title: 'git.discardConfirmTitle', prefix: 'git.discardConfirmBodyPrefix', confirm: 'git.discardConfirm' },
  unstaged: {
    title: 'git.discardUnstagedConfirmTitle',
    prefix: 'git.discardUnstagedBodyPrefix',
    confirm: 'git.discardUnstagedConfirm',
  },
  staged: {
    title: 'git.discardStagedConfirmTitle',
    prefix: 'git.discardStagedBodyPrefix',
    confirm: 'git.discardStagedConfirm',
  },
} as const

/**
 * Builds one paragraph: a prefix for the kind, the bold subject from what(), then the suffix and
 * whichever notes apply. The numbers come from the facts stored at asking, so they describe the
 * steps that a yes will run, even if the status has moved on.
 */
function DiscardQuestion({ service, data, close }: QuestionProps<'discard'>) {
  const t = useTranslation()
  const { facts, folder, steps } = data
  const { kind, count, path, uncounted, keepStaged, loseStaged, added, untracked } = facts
  const texts = discardTexts[kind]
  // Decides both the note about the bin and, negated, the permanent flag on confirming, so that
  // the text and the action agree.
  const hasBin = service.hasBin()
  // Counts files, not paths: one untracked folder with five files has a count of 5. A folder whose
  // files weren't counted goes in as 1.
  const isOne = count === 1
  const countText = (number: number) => number.toLocaleString(t.locale)
  const paths = steps.flatMap((step) => step.paths)
  // With a single path, the trailing slash marks it as a folder and not a file.
  const isOneFolder = paths.length === 1 && path.endsWith('/')
  const [firstUncounted = ''] = uncounted

  // Tries the cases from the narrowest to the widest; the order matters, because an uncounted
  // folder also has a count, which must not be shown as if it were known.
  const what = () => {
    if (isOneFolder && uncounted.length > 0) return t('git.discardConfirmBodyFolderBold', { path })
    // A folder given with the question is named before the path: three files discarded from "src/"
    // read as 3 files in "src/", not as the first file.
    if (isOneFolder || folder !== undefined) {
      return t('git.discardConfirmBodyFolderCountBold', { count, countText: countText(count), folder: folder ?? path })
    }
    if (uncounted.length > 0) {
      const key =
        kind === 'unstaged' ? 'git.discardConfirmBodyUnstagedUncountedBold' : 'git.discardConfirmBodyUncountedBold'
      return t(key, { count: uncounted.length, path: firstUncounted })
    }
    return isOne ? path : t('git.discardConfirmBodyCountBold', { count, countText: countText(count) })
  }
  // Each entry is a text or false, and the filter drops the false ones. Take two files with mixed
  // changes and one that is fully staged and not new: the kind is "all", keepStaged is 2 and
  // loseStaged is 1, so the notes say that two keep their staged changes and one loses them.
  // Uncounted folders replace the number of untracked files, which would be too low.
  const notes = [
    hasBin && t(isOne ? 'git.discardTrashNoteFile' : 'git.discardTrashNoteFiles', { bin: binName(t) }),
    kind === 'staged' && added < count && t(isOne ? 'git.discardStagedRevertsFile' : 'git.discardStagedRevertsFiles'),
    keepStaged > 0 &&
      (isOne
        ? t('git.discardKeepsStagedFile')
        : t('git.discardKeepsStagedMany', { count: keepStaged, countText: countText(keepStaged) })),
    loseStaged > 0 && t('git.discardTakesStagedMany', { count: loseStaged, countText: countText(loseStaged) }),
    added > 0 && t('git.discardRemovesAdded', { count: added, countText: countText(added) }),
    uncounted.length > 0
      ? t('git.discardRemovesUntrackedUncounted')
      : untracked > 0 && t('git.discardRemovesUntracked', { count: untracked, countText: countText(untracked) }),
  ].filter((note) => note !== false)
  return (
    <Question
      title={t(texts.title)}
      description={
        <>
          {t(texts.prefix)}
          <strong>{what()}</strong>
          {[t('git.discardConfirmBodySuffix'), ...notes].join(' ')}
        </>
      }
      confirmLabel={t(texts.confirm)}
      destructive
      close={close}
      onConfirm={() => void service.discard(data, !hasBin)}
    />
  )
}

/**
 * Has two forms with different texts: removal for good where there is no bin, and moving to the
 * bin otherwise. Both pass on the seen files from the time of asking.
 */
function DeleteQuestion({ service, data: { paths, seen }, close }: QuestionProps<'delete'>) {
  const t = useTranslation()
  const isOne = paths.length === 1
  const bin = binName(t)
  if (!service.hasBin()) {
    return (
      <Question
        title={t(isOne ? 'changesOverlay.deleteConfirmTitleFile' : 'changesOverlay.deleteConfirmTitleFiles')}
        description={
          <>
            {t('changesOverlay.deleteConfirmBodyPrefix')}
            <FileNames paths={paths} />
            {t('changesOverlay.deleteConfirmBodySuffix')}
          </>
        }
        confirmLabel={t(isOne ? 'changesOverlay.deleteConfirmFile' : 'changesOverlay.deleteConfirmFiles')}
        destructive
        close={close}
        onConfirm={() => void service.deleteFiles(paths, { permanent: true, seen })}
      />
    )
  }
  // With permanent false, a bin that refuses files leads to the trashFailed question instead of a
  // deletion for good.
  return (
    <Question
      title={t('changesOverlay.trashConfirmTitle', { bin })}
      description={
        <>
          {t('changesOverlay.trashConfirmBodyPrefix')}
          <FileNames paths={paths} />
          {t('changesOverlay.trashConfirmBodySuffix', { bin })}{' '}
          {t(isOne ? 'changesOverlay.trashConfirmNoteFile' : 'changesOverlay.trashConfirmNoteFiles')}
        </>
      }
      confirmLabel={t('changesOverlay.trashConfirm', { bin })}
      destructive
      close={close}
      onConfirm={() => void service.deleteFiles(paths, { permanent: false, seen })}
    />
  )
}

/**
 * Names the marked files alone, but a yes stages all the chosen paths, including those whose check
 * found nothing.
 */
function ResolveQuestion({ service, data: { paths, marked }, close }: QuestionProps<'resolve'>) {
  const t = useTranslation()
  // One unreadable file is enough to switch the wording for the whole list.
  const isUncertain = marked.some(({ state }) => state === 'unreadable')
  const suffixes = isUncertain
    ? (['changesOverlay.markResolvedBodySuffixFileUnread', 'changesOverlay.markResolvedBodySuffixFilesUnread'] as const)
    : (['changesOverlay.markResolvedBodySuffixFile', 'changesOverlay.markResolvedBodySuffixFiles'] as const)
  // Confirming calls stage and not markResolved, which would check the same files again and ask
  // the same question.
  return (
    <Question
      title={t('changesOverlay.markResolvedTitle')}
      description={
        <>
          <FileNames paths={marked.map(({ path }) => path)} />
          {t(suffixes[marked.length === 1 ? 0 : 1])}
        </>
      }
      confirmLabel={t('changesOverlay.markResolved')}
      close={close}
      onConfirm={() => void service.stage(paths)}
    />
  )
}

const replaceTexts = {
  current: {
    one: 'changesOverlay.replaceCurrentTitleFile',
    many: 'changesOverlay.replaceCurrentTitleFiles',
    confirm: 'changesOverlay.useCurrentVersion',
  },
  incoming: {
    one: 'changesOverlay.replaceIncomingTitleFile',
    many: 'changesOverlay.replaceIncomingTitleFiles',
    confirm: 'changesOverlay.useIncomingVersion',
  },
} as const

function ReplaceQuestion({ service, data: { paths, side, isRebasing, seen }, close }: QuestionProps<'replace'>) {
  const t = useTranslation()
  const { one, many, confirm } = replaceTexts[side]
  // The fallback is there for the type; the title uses the name when there is exactly one path.
  const [first = ''] = paths
  const isOne = paths.length === 1
  return (
    <Question
      title={isOne ? t(one, { path: nameOfPath(first) }) : t(many, { count: paths.length })}
      description={
        <>
          {t(isOne ? 'changesOverlay.replaceBodyPrefixFile' : 'changesOverlay.replaceBodyPrefixFiles')}
          <FileNames paths={paths} />.{isRebasing && ` ${t('changesOverlay.replaceInRebase')}`}
        </>
      }
      confirmLabel={t(confirm)}
      destructive
      close={close}
      onConfirm={() => void service.takeSide(paths, side, { permanent: !service.hasBin(), seen })}
    />
  )
}

/**
 * Uses ConfirmDialog directly because a dismissal has to be answered too, with false, and Question
 * offers no place for that.
 */
function AmendQuestion({ data: { answer }, close }: QuestionProps<'amend'>) {
  const t = useTranslation()
  return (
    <ConfirmDialog
      open
      title={t('changesOverlay.amendPushedTitle')}
      description={t('changesOverlay.amendPushedBody')}
      confirmLabel={t('changesOverlay.amendCommit')}
      onClose={() => {
        close()
        answer(false)
      }}
      onConfirm={() => {
        close()
        answer(true)
      }}
    />
  )
}

const trashFailedKeys = {
  delete: 'changesOverlay.trashFailedDelete',
  resolve: 'changesOverlay.trashFailedReplace',
  discard: 'changesOverlay.trashFailedDiscard',
} as const

/**
 * The data is handed back whole, since its verb tells the service which action to finish. The
 * paths are those still to be done, not all that the first try was given.
 */
function TrashFailedQuestion({ service, data, close }: QuestionProps<'trashFailed'>) {
  const t = useTranslation()
  const bin = binName(t)
  return (
    <Question
      title={t('changesOverlay.trashFailedTitle', { bin })}
      description={
        <>
          {t('changesOverlay.trashFailedBodyPrefix')}
          <FileNames paths={data.paths} />
          {t('changesOverlay.trashFailedBodySuffix', { bin })}
        </>
      }
      confirmLabel={t(trashFailedKeys[data.verb])}
      destructive
      close={close}
      onConfirm={() => void service.finishWithoutBin(data)}
    />
  )
}
