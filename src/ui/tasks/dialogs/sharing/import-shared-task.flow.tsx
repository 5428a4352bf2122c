/*
 * Shows what a shared link holds before anything is made of it, and then imports it. The link form
 * asks `useShareImport` for a preview, the person maps the repositories in it to their own, and
 * the import button hands over to the same hook. The hook holds the link, the preview, the
 * choices, the progress and the error; the components here draw them and pass input back. A
 * pending stage decides which controls are locked and what the buttons say.
 */
import { useId, type FormEvent } from 'react'
import type { SharedRepository } from '#common/sharing/task-share.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import dialogStyles from '#ui/work/tasks/dialogs.module.css'
import { PreviewSection, TruncatedPreviewText } from './preview-parts.tsx'
import { cloneChoice, unmapped } from './repo-choices.ts'
import styles from './sharing.module.css'
import { useShareImport, type ImportStep } from './use-share-import.ts'

/**
 * `initialUrl` is undefined when the dialog opens without a link, and the person pastes one.
 */
interface ImportTaskShareDialogProps {
  initialUrl: string | undefined
  onClose: () => void
}

/** Makes a task of a snapshot that somebody has shared. It starts no agent. */
export default function ImportTaskShareDialog({ initialUrl, onClose }: ImportTaskShareDialogProps) {
  const t = useTranslation()
  const id = useId()
  // `onClose` goes to the hook as well as to the dialog and its cancel button, so both sides can
  // end the import dialog.
  const sharing = useShareImport(initialUrl, onClose)
  const { link, isInvalid, pending, preview, error, choices, progress } = sharing
  // Cloning and importing are two stages of the same run, and both lock the link and the
  // repository choices. The preview stage isn't counted: the link can still be edited and
  // submitted again while a preview loads.
  const isImporting = pending === 'clone' || pending === 'import'
  // The preview sections depend on `preview` alone, so they stay drawn next to the progress and an
  // error. A repository without an entry in `choices` shows as unmapped. Notes, files and
  // conversations are keyed by position, as two of them may have the same title or name, while
  // links are keyed by their URL. The sections for files and conversations are left out when
  // empty; those for repositories, notes and links are handed their list even then.
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent className={styles.dialog}>
        <DialogHeader>
          <DialogTitle>{t('taskSharing.importTitle')}</DialogTitle>
          <DialogDescription>{t('taskSharing.importDescription')}</DialogDescription>
        </DialogHeader>
        <form
          className={styles.linkForm}
          onSubmit={(event: FormEvent) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault()
            // The preview button is merely marked as disabled during an import and can still be
            // pressed, so the check is made here again. It keeps the preview from being replaced
            // while the import runs on it.
            if (!isImporting) void sharing.previewShareLink(link)
          }}
        >
          <Field
            label={t('taskSharing.paste')}
            htmlFor={id}
            className={styles.grow}
            message={isInvalid ? { tone: 'error', text: t('taskSharing.invalidUrl'), focus: true } : null}
          >
            <Input
              id={id}
              size="md"
              autoComplete="off"
              spellCheck={false}
              placeholder="orvane://task/import?…"
              disabled={isImporting}
              value={link}
              onChange={(event) => sharing.setLink(event.currentTarget.value)}
            />
          </Field>
          <Button type="submit" loading={pending === 'preview'} aria-disabled={link.trim() === '' || isImporting}>
            {t(pending === 'preview' ? 'taskSharing.previewing' : 'taskSharing.preview')}
          </Button>
        </form>
        {preview && (
          <div className={styles.preview}>
            <h2>{preview.name}</h2>
            <section className={styles.section}>
              <h3>{t('taskSharing.prompt')}</h3>
              <TruncatedPreviewText text={preview.prompt || t('taskSharing.empty')} />
            </section>
            <PreviewSection
              label={t('taskSharing.repositories')}
              items={preview.repositories}
              renderItem={(repository) => (
                <RepositoryChoice
                  key={repository.key}
                  repository={repository}
                  value={choices[repository.key] ?? unmapped}
                  disabled={isImporting}
                  onChange={(choice) => sharing.choose(repository.key, choice)}
                />
              )}
            />
            {preview.repositories.length > 0 && <p className={styles.quiet}>{t('taskSharing.mappingHelp')}</p>}
            <PreviewSection
              label={t('taskSharing.notes')}
              items={preview.notes}
              renderItem={({ title, content }, index) => (
                <details key={index}>
                  <summary>{title ?? t('taskDetail.resource.untitledNote')}</summary>
                  <TruncatedPreviewText text={content} />
                </details>
              )}
            />
            <PreviewSection
              label={t('taskSharing.links')}
              items={preview.links}
              renderItem={({ title, url }) => (
                <p key={url} title={url} className={styles.cut}>
                  {title ?? url}
                </p>
              )}
            />
            {preview.files.length > 0 && (
              <PreviewSection
                label={t('taskSharing.includedFiles')}
                items={preview.files}
                renderItem={({ name, sizeBytes }, index) => (
                  <p key={index} className={styles.cut}>
                    {name} <span className={styles.quiet}>{byteSize(t, sizeBytes)}</span>
                  </p>
                )}
              />
            )}
            {preview.conversations.length > 0 && (
              <PreviewSection
                label={t('taskSharing.includedConversations')}
                items={preview.conversations}
                renderItem={({ label, content }, index) => (
                  <details key={index}>
                    <summary>{label}</summary>
                    <TruncatedPreviewText text={content} />
                  </details>
                )}
              />
            )}
          </div>
        )}
        {progress.length > 0 && <ImportProgress steps={progress} />}
        {error && (
          <p role="alert" className={dialogStyles.problem}>
            {error}
          </p>
        )}
        {preview && <p className={styles.quiet}>{t('taskSharing.importHelp')}</p>}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            aria-disabled={!preview}
            loading={isImporting}
            onClick={() => void sharing.runShareImport()}
          >
            {t(
              pending === 'clone'
                ? 'taskSharing.cloning'
                : pending === 'import'
                  ? 'taskSharing.importing'
                  : 'taskSharing.import',
            )}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * `value` is `unmapped`, `cloneChoice` or the id of one of the person's repositories, and
 * `onChange` reports the same three kinds.
 */
interface RepositoryChoiceProps {
  repository: SharedRepository
  value: string
  disabled: boolean
  onChange: (choice: string) => void
}

/** The list takes no empty value. */
const leaveOut = 'none'

/**
 * Lets the person pick what stands in for one shared repository. `unmapped` goes into the list as
 * 'none', and a picked 'none' goes out as `unmapped`, so the parent never sees the list's own
 * value. Both directions have to change together. Cloning is offered when the share has a remote
 * URL: with null there is nothing to clone from, and the choice is between leaving it out and a
 * repository already here.
 */
function RepositoryChoice({ repository: { name, remoteUrl }, value, disabled, onChange }: RepositoryChoiceProps) {
  const t = useTranslation()
  // Empty until the list has loaded, so at first the choices are leaving out and, with a remote
  // URL, cloning.
  const { data: repos = [] } = useRepositoryList()
  // Named from the whole list at once and looked up by id, so an item's name can take the other
  // repositories into account.
  const names = repoDisplayNames(repos)
  return (
    <div className={styles.repository}>
      <span title={remoteUrl ?? undefined} className={styles.cut}>
        {name}
      </span>
      <Select
        value={value === unmapped ? leaveOut : value}
        disabled={disabled}
        onValueChange={(next) => onChange(next === leaveOut ? unmapped : next)}
      >
        <SelectTrigger size="sm" aria-label={name}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={leaveOut}>{t('taskSharing.unmapped')}</SelectItem>
          {remoteUrl !== null && <SelectItem value={cloneChoice}>{t('taskSharing.cloneRepo')}</SelectItem>}
          {repos.map(({ id }) => (
            <SelectItem key={id} value={id}>
              {names.get(id)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}

/**
 * Lists the steps in the order in which the hook gives them. The parent mounts it once there is at
 * least one.
 */
function ImportProgress({ steps }: { steps: readonly ImportStep[] }) {
  const t = useTranslation()
  // Cloning and branching name their repository, and the latter its branch as well. Any other step
  // takes its text straight from its own name, so a new kind of step needs a translation under
  // that name, and a case here if its text has values to fill in.
  const textOf = (step: ImportStep) => {
    switch (step.step) {
      case 'clone':
        return t('taskSharing.progress.clone', { repo: step.repo })
      case 'branch':
        return t('taskSharing.progress.branch', { repo: step.repo, branch: step.branch })
      default:
        return t(`taskSharing.progress.${step.step}`)
    }
  }
  // The status role lets a screen reader tell of added steps without moving the focus. Position
  // serves as the key because steps have no id, and two may read alike; this fits a list that
  // grows at its end.
  return (
    <ol role="status" aria-label={t('taskSharing.progress.label')} className={styles.progress}>
      {steps.map((step, index) => (
        <li key={index}>{textOf(step)}</li>
      ))}
    </ol>
  )
}
