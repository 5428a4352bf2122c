/*
 * Lets a person create links to a snapshot of a task and stop existing ones. ShareTask holds the
 * choices, loads the account and what the task offers for sharing, and hands them to
 * NewLinkFields, which keeps no choices itself and reports changes through callbacks. Creating and
 * stopping run through useShareOperations, whose pending value disables the stop buttons meanwhile
 * and whose created link is shown above the form. A link can be made only once the options are
 * loaded, an organisation is known and the chosen files stay within the total limit.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useState, type ReactNode } from 'react'
import type { Organisation } from '#common/account/account.ts'
import type { ShareAccess } from '#common/sharing/share-link.ts'
import {
  maxShareFileBytes,
  maxSharePatchBytes,
  type TaskShareEntry,
  type TaskShareOptions,
} from '#common/sharing/task-share.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import dialogStyles from '#ui/work/tasks/dialogs.module.css'
import { bytesPerMebibyte } from './share-error-text.ts'
import styles from './sharing.module.css'
import { useShareOperations, useTaskShareLinks } from './use-task-shares.ts'

export interface ShareTaskDialogProps {
  taskId: string
  onClose: () => void
}

/** Makes links to a snapshot of a task, and stops them. */
export function ShareTaskDialog({ taskId, onClose }: ShareTaskDialogProps) {
  const t = useTranslation()
  // The dialog is open for as long as it is mounted, so closing means that the parent stops
  // rendering it in onClose. The key on ShareTask remounts it for another task, which drops the
  // files and conversations chosen for the one before.
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent className={styles.dialog}>
        <DialogHeader>
          <DialogTitle>{t('taskSharing.shareTitle')}</DialogTitle>
          <DialogDescription>{t('taskSharing.shareDescription')}</DialogDescription>
        </DialogHeader>
        <ShareTask key={taskId} taskId={taskId} onClose={onClose} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * With 20 links, 3 are shown first, then 13, then all. The button announces what the next press
 * adds: 10 the first time, 7 the second.
 */
const firstLinks = 3
const moreLinks = 10

function ShareTask({ taskId, onClose }: ShareTaskDialogProps) {
  const t = useTranslation()
  const { app, account } = useBackendClient()
  const whoami = useQuery({ queryKey: queryKeys.whoami(), queryFn: () => account.whoami() })
  // The key starts with the one for task shares, so invalidating that prefix refreshes the options
  // as well. With a gcTime of 0 they leave the cache once the dialog is gone, and the next opening
  // loads them anew instead of offering an old list of files.
  const options = useQuery({
    queryKey: [...queryKeys.taskShares(), 'options', taskId],
    queryFn: () => app.getTaskShareOptions(taskId),
    gcTime: 0,
  })
  // The text for an empty list waits for loaded, so it doesn't appear while the links are still on
  // their way.
  const { links, loaded } = useTaskShareLinks(taskId)
  const { pending, error, created, stopped, create, stop } = useShareOperations()
  const [shownLinks, setShownLinks] = useState(firstLinks)
  // Stays undefined until the person picks one, so the default can follow from the account once
  // that has loaded.
  const [organisationId, setOrganisationId] = useState<string>()
  // A public link takes a deliberate choice; the narrower access is preselected.
  const [access, setAccess] = useState<ShareAccess>('organization')
  // Files and conversations start unchosen, so they are shared only if the person ticks them.
  // Handlers replace these sets and never change them in place, because React compares by
  // identity.
  const [fileIds, setFileIds] = useState<ReadonlySet<string>>(new Set())
  const [sessionIds, setSessionIds] = useState<ReadonlySet<string>>(new Set())

  // The account's own organisation comes first and thereby becomes the default below. The list is
  // empty while the account loads, when nobody is signed in and when there is no organisation.
  const organisations: Organisation[] = whoami.data
    ? [...(whoami.data.organization ? [whoami.data.organization] : []), ...whoami.data.otherOrganizations]
    : []
  // Falls back to the first organisation both before a choice and when the chosen id is no longer
  // in the list. It is undefined only for an empty list.
  const organisation = organisations.find(({ id }) => id === organisationId) ?? organisations[0]
  // The order matters: a failed request is told apart from null, which means signed out. While the
  // account is loading, data is undefined and no problem is reported, since a missing organisation
  // says nothing yet.
  const accountProblem = whoami.isError
    ? t('taskSharing.accountUnavailable')
    : whoami.data === null
      ? t('taskSharing.accountSignedOut')
      : whoami.data && !organisation
        ? t('taskSharing.accountNoOrganization')
        : undefined

  // Sums only files that the current options still list. An unknown size adds nothing, so one file
  // of 2,000 bytes and one of unknown size count as 2,000.
  const chosenBytes = (options.data?.files ?? [])
    .filter(({ id }) => fileIds.has(id))
    .reduce((sum, { sizeBytes }) => sum + (sizeBytes ?? 0), 0)
  const isTooLarge = chosenBytes > maxSharePatchBytes
  // Checked again in createLink, because the button gets it as aria-disabled, which by itself
  // doesn't block a click in HTML. As a constant it also tells TypeScript there that the
  // organisation is defined.
  const canCreate = options.data !== undefined && organisation !== undefined && !isTooLarge

  // A link stopped in this dialog disappears at once, even while the loaded list still contains
  // it. The count, the empty text and the button for more links all work from this filtered list.
  const shares = links.filter(({ reference }) => !stopped.has(reference.draftId))
  async function createLink() {
    if (!canCreate) return
    // Sets would turn into empty objects in JSON, so the request carries plain arrays.
    const request = {
      taskId,
      organizationId: organisation.id,
      access,
      fileIds: [...fileIds],
      sessionIds: [...sessionIds],
    }
    // After a failure the choices stay for another try. After a success files and conversations
    // are cleared, so the next link doesn't carry them along unnoticed, while organisation and
    // access are kept.
    if (!(await create(request))) return
    setFileIds(new Set())
    setSessionIds(new Set())
  }
  return (
    <>
      <section className={styles.section}>
        <h3>{t('taskSharing.linksHeading')}</h3>
        {loaded && shares.length === 0 && <p className={styles.quiet}>{t('taskSharing.linksEmpty')}</p>}
        {shares.slice(0, shownLinks).map((share) => (
          <ShareLinkRow
            key={share.reference.draftId}
            share={share}
            disabled={pending !== null}
            onStop={() => void stop(share.reference)}
          />
        ))}
        {shares.length > shownLinks && (
          <Button variant="ghost" size="sm" onClick={() => setShownLinks(shownLinks + moreLinks)}>
            {t('taskSharing.showMoreShares', { count: Math.min(moreLinks, shares.length - shownLinks) })}
          </Button>
        )}
      </section>
      {created && (
        <section role="status" className={styles.section}>
          <p>{t('taskSharing.createdSendLink')}</p>
          <ShareUrl url={created.url} />
        </section>
      )}
      <section className={styles.section}>
        <h3>{t('taskSharing.newLinkHeading')}</h3>
        {accountProblem && <p role="alert">{accountProblem}</p>}
        {options.isError && (
          <p role="alert" className={dialogStyles.problem}>
            {t('taskSharing.loadFailed')}
          </p>
        )}
        {(options.isPending || whoami.isPending) && <LoadingStatus label={t('common.loading')} />}
        {options.data && organisation && (
          <NewLinkFields
            options={options.data}
            organisations={organisations}
            organisation={organisation}
            onOrganisationChange={setOrganisationId}
            access={access}
            onAccessChange={setAccess}
            fileIds={fileIds}
            onFilesChange={setFileIds}
            sessionIds={sessionIds}
            onSessionsChange={setSessionIds}
          />
        )}
        {isTooLarge && (
          <p role="alert" className={dialogStyles.problem}>
            {t('taskSharing.filesOverTotal', { limit: maxSharePatchBytes / bytesPerMebibyte })}
          </p>
        )}
      </section>
      {error && (
        <p role="alert" className={dialogStyles.problem}>
          {error}
        </p>
      )}
      <DialogFooter>
        <Button onClick={onClose}>{t('common.close')}</Button>
        <Button
          variant="primary"
          aria-disabled={!canCreate || pending === 'revoke'}
          loading={pending === 'create'}
          onClick={() => void createLink()}
        >
          {t(pending === 'create' ? 'taskSharing.creating' : 'taskSharing.create')}
        </Button>
      </DialogFooter>
    </>
  )
}

/**
 * The parent owns each value here and passes the matching setter. A change to a set arrives as a
 * whole new set, not as the id that was toggled.
 */
interface NewLinkFieldsProps {
  options: TaskShareOptions
  organisations: readonly Organisation[]
  organisation: Organisation
  onOrganisationChange: (id: string) => void
  access: ShareAccess
  onAccessChange: (access: ShareAccess) => void
  fileIds: ReadonlySet<string>
  onFilesChange: (ids: ReadonlySet<string>) => void
  sessionIds: ReadonlySet<string>
  onSessionsChange: (ids: ReadonlySet<string>) => void
}

/**
 * Shows a field only where there is something to choose: the organisation from two upwards, files
 * and conversations from one upwards. The radio list reports a plain string, and anything but
 * 'public' is taken as 'organization', so an unexpected value can't widen the access.
 */
function NewLinkFields(props: NewLinkFieldsProps) {
  const { options, organisations, organisation, access, fileIds, sessionIds } = props
  const t = useTranslation()
  // Ties the organisation label to its select and, with a suffix, gives the radio buttons a group
  // name that no other instance on the page shares.
  const id = useId()
  const { files, sessions, repositories, noteCount, linkCount } = options
  // Each count is translated on its own and goes into the summary as finished words, so notes and
  // links can each take the right plural.
  const counts = {
    notes: t('taskSharing.noteCount', { count: noteCount }),
    links: t('taskSharing.linkCount', { count: linkCount }),
  }
  // Without repositories, a summary is chosen that doesn't mention them.
  const included =
    repositories.length > 0 ? 'taskSharing.includedSummary' : 'taskSharing.includedSummaryWithoutRepositories'
  return (
    <div className={styles.fields}>
      {organisations.length > 1 && (
        <Field label={t('taskSharing.organization')} htmlFor={id}>
          <Select value={organisation.id} onValueChange={props.onOrganisationChange}>
            <SelectTrigger id={id}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {organisations.map(({ id: value, name }) => (
                <SelectItem key={value} value={value}>
                  {name}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </Field>
      )}
      <Field label={t('taskSharing.access')}>
        <RadioList
          name={`${id}-access`}
          aria-label={t('taskSharing.access')}
          value={access}
          onValueChange={(value) => props.onAccessChange(value === 'public' ? 'public' : 'organization')}
        >
          <RadioListOption
            value="organization"
            title={t('taskSharing.access.organization')}
            description={t('taskSharing.access.organizationHelp', { organization: organisation.name })}
          />
          <RadioListOption
            value="public"
            title={t('taskSharing.access.public')}
            description={access === 'public' ? t('taskSharing.access.publicWarning') : undefined}
          />
        </RadioList>
      </Field>
      <Field label={t('taskSharing.included')}>
        <p>{t(included, counts)}</p>
      </Field>
      {files.length > 0 && (
        <Field label={t('taskSharing.files')}>
          {files.map(({ id: fileId, name, sizeBytes }) => {
            // The limit for a single file, apart from the one for the sum. Such a file can't be
            // ticked, and its detail names the limit instead of the size. A file of unknown size
            // counts as 0 here, so it can be chosen and shows no detail.
            const isTooLarge = (sizeBytes ?? 0) > maxShareFileBytes
            return (
              <Choice
                key={fileId}
                chosen={fileIds}
                value={fileId}
                disabled={isTooLarge}
                onChange={props.onFilesChange}
                detail={
                  isTooLarge
                    ? t('taskSharing.fileOverLimit', { limit: maxShareFileBytes / bytesPerMebibyte })
                    : sizeBytes !== null && byteSize(t, sizeBytes)
                }
              >
                {name}
              </Choice>
            )
          })}
        </Field>
      )}
      {sessions.length > 0 && (
        <Field label={t('taskSharing.conversations')} help={t('taskSharing.conversationsHelp')}>
          {sessions.map((session) => (
            <Choice key={session.id} chosen={sessionIds} value={session.id} onChange={props.onSessionsChange}>
              <SessionAgentMark session={session} /> {session.label}
            </Choice>
          ))}
        </Field>
      )}
      {files.length + sessions.length > 0 && <p className={styles.quiet}>{t('taskSharing.sensitive')}</p>}
    </div>
  )
}

/**
 * The whole set comes in and goes out, so one row can work out the next selection without knowing
 * the others.
 */
interface ChoiceProps {
  chosen: ReadonlySet<string>
  value: string
  disabled?: boolean
  detail?: ReactNode
  onChange: (chosen: ReadonlySet<string>) => void
  children: ReactNode
}

/**
 * The symmetric difference toggles the value: {a, b} with b gives {a}, and {a} with b gives {a,
 * b}. It returns a new set and leaves the old one as it was, which the parent's state relies on.
 */
const Choice = ({ chosen, value, disabled = false, detail, onChange, children }: ChoiceProps) => (
  <label className={styles.choice}>
    <Checkbox
      checked={chosen.has(value)}
      disabled={disabled}
      onCheckedChange={() => onChange(chosen.symmetricDifference(new Set([value])))}
    />
    <span className={styles.cut}>{children}</span>
    {detail && <span className={styles.quiet}>{detail}</span>}
  </label>
)

/** Named only where the session's own name doesn't say which agent it is. */
function SessionAgentMark({ session }: { session: TaskShareOptions['sessions'][number] }) {
  const { adapterId, adapterName, label } = session
  // An empty adapter name falls back to the id, so there is something to compare and to read out.
  const name = adapterName || adapterId
  // Compared without regard to case. For an agent "Foo", the label "foo: fix login" needs no extra
  // name, while "Fix login" gets "Foo" as the label of the mark. This keeps a screen reader from
  // saying the name twice.
  const isNamed = label.toLowerCase().includes(name.toLowerCase())
  return <AgentMark adapterId={adapterId} size={14} aria-label={isNamed ? undefined : name} />
}

interface ShareLinkRowProps {
  share: TaskShareEntry
  disabled: boolean
  onStop: () => void
}

/**
 * The stop button carries the task's name in its accessible label, because "stop" alone wouldn't
 * say what is being stopped where rows of several tasks stand together. The row doesn't stop
 * anything itself; it leaves that, and the disabling meanwhile, to its parent.
 */
export function ShareLinkRow({ share: { reference, url, createdAt, taskName }, disabled, onStop }: ShareLinkRowProps) {
  const t = useTranslation()
  // Worked out from the current time at each render. An empty result leaves the age out
  // altogether.
  const age = messageAgeText(t, createdAt, useNow())
  return (
    <div className={styles.share}>
      <ShareUrl url={url} />
      <Badge size="compact">{t(`taskSharing.accessLabel.${reference.access}`)}</Badge>
      {age && <span className={styles.quiet}>{t('taskSharing.sharedAgo', { date: age })}</span>}
      <Button
        variant="destructive-ghost"
        size="sm"
        disabled={disabled}
        aria-label={t('taskSharing.stopNamed', { name: taskName })}
        onClick={onStop}
      >
        {t('taskSharing.stop')}
      </Button>
    </div>
  )
}

/** The link can be copied by hand where the page has no clipboard. */
function ShareUrl({ url }: { url: string }) {
  const t = useTranslation()
  // Undefined until the first attempt. Each attempt replaces the last outcome, so a later success
  // also removes the failure message. Focusing or clicking the field selects the whole address,
  // which leaves copying by keyboard open after a failure.
  const [outcome, setOutcome] = useState<'copied' | 'copyFailed'>()
  return (
    <div>
      <div className={styles.linkField}>
        <Input
          readOnly
          size="sm"
          aria-label={t('taskSharing.url')}
          value={url}
          onFocus={(event) => event.currentTarget.select()}
          onClick={(event) => event.currentTarget.select()}
        />
        <Button
          size="sm"
          onClick={() =>
            void copyTextToClipboard(url).then((isCopied) => setOutcome(isCopied ? 'copied' : 'copyFailed'))
          }
        >
          {t(outcome === 'copied' ? 'taskSharing.copied' : 'common.copyLink')}
        </Button>
      </div>
      {outcome === 'copyFailed' && <p role="alert">{t('taskSharing.copyFailed')}</p>}
    </div>
  )
}
