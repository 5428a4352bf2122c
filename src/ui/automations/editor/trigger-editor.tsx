/*
 * Shows the dialog in which an automation is made or changed, and saves it. `TriggerEditor` owns
 * the dialog and the question about discarding, and mounts `EditorForm` once the agent presets are
 * loaded. The form keeps the edits, reports upwards whether there are any, and checks them on
 * submit. `useTriggerSave` then lists the stored automations afresh and decides between merging
 * into an existing one, updating one from an earlier try, and creating. The dialog closes only
 * after a save that succeeded.
 */
import { hashKey, useQueryClient } from '@tanstack/react-query'
import { useId, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { taskGroupColors } from '#common/tasks/organising.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useDiscardQuestion } from '#ui/components/primitives/dialog/discard-question.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { mergeFields } from '#ui/foundation/drafts/merge-fields.ts'
import { useEdits } from '#ui/foundation/helpers/use-edits.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { overridesOfAgentConfig } from '#ui/session/data/agent-config.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import styles from '../automations.module.css'
import { finishedForm, isOpenToAnyone, problemsOf, stateOfTrigger, type EditorState } from './editor-state.ts'
import { buildTriggerInput, formOfTrigger, triggerFormParts, type TriggerForm } from './trigger-input.ts'
import { WhatFields } from './what-fields.tsx'
import { WhenFields } from './when-fields.tsx'
import { WhereFields } from './where-fields.tsx'

interface TriggerEditorProps {
  /** Missing for a new one. */
  saved: AiTrigger | undefined
  /**
   * Closes at once, without asking; cancelling goes through `close` from the discard question
   * instead.
   */
  onClose: () => void
}

/** Makes an automation, or changes one. */
export function TriggerEditor({ saved, onClose }: TriggerEditorProps) {
  const t = useTranslation()
  // The form's starting state is derived from these presets, so it must not mount before they are
  // loaded; until then a spinner stands in its place.
  const presets = useAppSetting(agentPresetsKey)
  // Kept up here because the dialog's own ways of closing, such as Escape, need it, while only the
  // form can work it out.
  const [isEdited, setEdited] = useState(false)
  // `close` is the guarded way out, used by the dialog and the Cancel button alike. Leaving the
  // page is guarded as well.
  const { close, question } = useDiscardQuestion({
    edited: isEdited,
    goesWithPage: true,
    description: t('automations.editor.discardBody'),
    onClose,
  })
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
      <DialogContent className={styles.editor}>
        <DialogHeader>
          <DialogTitle>{t(saved ? 'automations.editor.edit' : 'automations.editor.new')}</DialogTitle>
          <DialogDescription>{t('automations.editor.description')}</DialogDescription>
        </DialogHeader>
        {presets.loaded ? (
          <EditorForm
            saved={saved}
            initial={stateOfTrigger(
              saved,
              overridesOfAgentConfig(saved?.agentConfig, parseAgentPresets(presets.value)),
            )}
            onEdited={setEdited}
            onCancel={close}
            onClose={onClose}
          />
        ) : (
          <LoadingStatus label={t('common.loading')} />
        )}
        {question}
      </DialogContent>
    </Dialog>
  )
}

interface EditorFormProps extends TriggerEditorProps {
  /**
   * The state the form starts from, and what later edits are compared with.
   */
  initial: EditorState
  /** Hears whether something would be lost with the form. */
  onEdited: (isEdited: boolean) => void
  /**
   * The guarded way out, which may ask first. `onClose` is kept for after a save, when nothing can
   * be lost.
   */
  onCancel: () => void
}

function EditorForm({ saved, initial, onEdited, onCancel, onClose }: EditorFormProps) {
  const t = useTranslation()
  const id = useId()
  const formElement = useRef<HTMLFormElement>(null)
  // `first` stays available for comparison and as the base of the merge. `change` takes what the
  // person does, `correct` what the agent settings adjust by themselves. The comparison below uses
  // `hashKey`, which sorts object keys, so two forms with the same content are equal however they
  // were put together.
  const { first, form: state, change, correct } = useEdits(() => initial)
  // What another choice hides is no edit.
  const isEdited = hashKey([finishedForm(state)]) !== hashKey([finishedForm(first)])
  // A layout effect passes the answer up before the browser paints, so the guard is up to date by
  // the time the person sees the edit.
  useLayoutEffect(() => onEdited(isEdited), [isEdited, onEdited])
  // Stays false until a save is refused, so an untouched form isn't covered in errors. From then
  // on messages come and go with the edits.
  const [showsProblems, setShowsProblems] = useState(false)
  const [asksAboutAnyone, setAsksAboutAnyone] = useState(false)
  // Both sides of the merge must be finished forms; comparing a raw first state with a finished
  // one would show differences nobody made.
  const { saveTrigger, isSaving, error } = useTriggerSave(saved, finishedForm(first))
  // Worked out on each render whether shown or not: `save` relies on the full result, and the
  // error about the base branch is shown from it right away.
  const found = problemsOf(state)
  const problems = showsProblems ? found : {}
  const { form, joinsGroup } = state
  // Spreads the form of this render, so fields that change together belong in one call.
  const setForm = (changes: Partial<TriggerForm>) => change({ form: { ...form, ...changes } })

  // Runs in steps that can each stop it: a save under way, problems in the form, then a question
  // about who can set the automation off. Confirming that question calls this again with
  // `isConfirmed`, and the checks before it are repeated.
  async function save(isConfirmed = false): Promise<void> {
    // Submitting with the keyboard could otherwise start a second save beside the first.
    if (isSaving) return
    if (Object.keys(found).length > 0) {
      setShowsProblems(true)
      // Fields get `aria-invalid` only in the render that follows, so the search for the first one
      // waits for the next frame. Searching now would find none on the first refusal.
      requestAnimationFrame(() => formElement.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus())
      return
    }
    const finished = finishedForm(state)
    // Asks only if the query differs from the saved one: renaming an automation with the same
    // query raises no question. A new automation has no saved query, so there the answer depends
    // on `isOpenToAnyone` alone.
    if (!isConfirmed && finished.query !== saved?.query && isOpenToAnyone(finished)) return setAsksAboutAnyone(true)
    // Takes the question away before saving, so that an error message in the form isn't hidden
    // behind it.
    setAsksAboutAnyone(false)
    // After a failure the form stays open with its edits and the error, ready for another try.
    if (await saveTrigger(finished)) onClose()
  }
  return (
    <form
      ref={formElement}
      noValidate
      className={styles.form}
      onSubmit={(event) => {
        // The forms of dialogs that stand in this one send theirs up, too.
        if (event.target !== event.currentTarget) return
        // Keeps the browser from submitting the form itself and loading a page.
        event.preventDefault()
        void save()
      }}
    >
      <Field
        label={t('automations.editor.name')}
        htmlFor={`${id}-name`}
        message={problems.name && { tone: 'error', text: t(problems.name) }}
      >
        <Input id={`${id}-name`} value={form.name} onChange={(event) => setForm({ name: event.target.value })} />
      </Field>
      <FormSection title={t('automations.editor.when')}>
        <WhenFields {...{ id, state }} sourceError={problems.source} siteError={problems.site} onChange={change} />
      </FormSection>
      <FormSection title={t('automations.editor.what')}>
        <WhatFields {...{ id, state }} error={problems.work} onChange={change} onCorrect={correct} />
      </FormSection>
      <FormSection title={t('automations.editor.where')}>
        <WhereFields {...{ id, form, saved }} folderError={problems.folder} baseError={found.base} onChange={setForm} />
      </FormSection>
      <FormSection title={t('automations.editor.more')}>
        {form.provider !== 'schedule' && (
          <LabelledCheckbox
            className={styles.checkLine}
            checked={form.runOnce}
            onCheckedChange={(checked) => setForm({ runOnce: checked })}
            label={t('automations.editor.runOnce')}
          />
        )}
        {form.provider === 'github' && (
          <LabelledCheckbox
            className={styles.checkLine}
            checked={form.ignoreOwnActivity}
            onCheckedChange={(checked) => setForm({ ignoreOwnActivity: checked })}
            label={t('automations.editor.ignoreOwn')}
          />
        )}
        <LabelledCheckbox
          className={styles.checkLine}
          checked={joinsGroup}
          onCheckedChange={(checked) => change({ joinsGroup: checked })}
          label={t('automations.editor.taskGroup')}
        />
        {joinsGroup && (
          <Input
            aria-label={t('automations.editor.taskGroup.name')}
            value={form.taskGroup}
            onChange={(event) => setForm({ taskGroup: event.target.value })}
          />
        )}
      </FormSection>
      {error && (
        <p role="alert" className={styles.problem}>
          {error}
        </p>
      )}
      <DialogFooter>
        <Button onClick={onCancel}>{t('common.cancel')}</Button>
        <Button type="submit" variant="primary" loading={isSaving}>
          {t('common.save')}
        </Button>
      </DialogFooter>
      <ConfirmDialog
        open={asksAboutAnyone}
        title={t('automations.editor.anyone.title')}
        description={t('automations.editor.anyone.body')}
        confirmLabel={t('automations.editor.anyone.confirm')}
        onConfirm={() => void save(true)}
        onClose={() => setAsksAboutAnyone(false)}
      />
    </form>
  )
}

/**
 * A fieldset with a legend gives each group of fields a name that assistive technology can
 * announce.
 */
const FormSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <fieldset className={styles.section}>
    <legend>{title}</legend>
    {children}
  </fieldset>
)

/**
 * `first` is the form as it was opened. It is the common base that tells this person's edits from
 * changes saved elsewhere in the meantime.
 */
function useTriggerSave(saved: AiTrigger | undefined, first: TriggerForm) {
  const t = useTranslation()
  const { aiTriggers, app } = useBackendClient()
  const queryClient = useQueryClient()
  const { data: groups = [] } = useTaskGroups()
  const [isSaving, setSaving] = useState(false)
  const [error, setError] = useState<string>()
  /** The last try to make the automation, and those that were there before. Its answer may have been lost. */
  const lastTry = useRef<{ name: string; others: ReadonlySet<string> }>(undefined)

  // Resolves to whether the automation was saved. Failures from the backend don't reject; they end
  // up in `error` and as `false`, so the caller needs no catch.
  async function saveTrigger(form: TriggerForm): Promise<boolean> {
    setError(undefined)
    setSaving(true)
    try {
      // Listed anew for each save, since both the merge and the search for an earlier try depend
      // on what is stored at this moment.
      const listed = await aiTriggers.listTriggers()
      // Looks for the automation of an earlier try by the name it had then and an id that wasn't
      // listed before it. Say only "a" was there and making "Nightly" got no answer: if the list
      // now holds "a" and "new", and "new" is called "Nightly", that one is updated. As the old
      // name is remembered, renaming in the form between the tries doesn't hide it.
      const made = listed.find(({ id, name }) => name === lastTry.current?.name && !lastTry.current?.others.has(id))
      if (saved) {
        // If the automation is no longer listed, the copy the editor was opened with takes its
        // place.
        const current = listed.find(({ id }) => id === saved.id) ?? saved
        // A three-way merge. With "Tidy" in both `first` and `form` but "Tidy all carts" in
        // `current`, the stored prompt is kept. The parts name fields to be treated as one, so a
        // query isn't combined with another provider.
        const merged = mergeFields(first, formOfTrigger(current), form, triggerFormParts)
        // Given `current` and not `saved`, so that the machine binding comes from the newest
        // record.
        await aiTriggers.updateTrigger(saved.id, buildTriggerInput(merged, current))
      } else if (made) await aiTriggers.updateTrigger(made.id, buildTriggerInput(form, made))
      else {
        const input = buildTriggerInput(form)
        // Must be set before the call: if the call throws, nothing after it runs, and the next try
        // would know nothing of this one. The name is the trimmed one from the input, as that is
        // what the list will show.
        lastTry.current = { name: input.name, others: new Set(listed.map(({ id }) => id)) }
        // Only a new automation is switched on here; the updates above don't mention `enabled`.
        await aiTriggers.createTrigger({ ...input, enabled: true })
      }
      // It is saved by now: a group that could not be made must not lead to a second automation.
      const name = form.taskGroup.trim()
      // The first colour no group uses yet, or the first of all when each is taken.
      const color = taskGroupColors.find((each) => groups.every((group) => group.color !== each)) ?? taskGroupColors[0]
      if (name && !groups.some((group) => group.name === name)) {
        await app
          .createTaskGroup({ name, color })
          .catch((err) => reportTaskFailure('automations.editor.group.failed', err))
      }
      // Not awaited: the dialog can close while the list reloads in the background.
      void queryClient.invalidateQueries({ queryKey: queryKeys.aiTriggers() })
      return true
    } catch (err) {
      setError(errorMessage(err) || t('aiTriggers.error.generic'))
      return false
    } finally {
      // Runs for success and failure alike, so the Save button can't stay stuck in its loading
      // state.
      setSaving(false)
    }
  }
  return { saveTrigger, isSaving, error }
}
