/*
 * Shows a form for the name and colour of a task group, and sends a creation or an update,
 * depending on whether the target holds `taskIds` or a `group`. `useTaskGroupForm` owns the state,
 * and the form component hands it to the fields. Each edit goes to React state and to the stored
 * draft together. Submitting checks the name first and then starts at most one mutation. A
 * success, or an edit that changes nothing, deletes the draft and closes; cancelling leaves the
 * draft in place.
 */
import { useId, useRef, useState, type FormEvent, type ReactNode, type RefObject } from 'react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { ColorChoice } from '#ui/components/inputs/color-choice.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAutofocusSelect } from '#ui/shell/hooks/use-autofocus-select.ts'
import { useCreateTaskGroup, useTaskGroups, useUpdateTaskGroup } from './task-groups.ts'
import {
  createDraftKey,
  deleteGroupFormDraft,
  editDraftKey,
  getGroupFormDraft,
  groupPatch,
  nameRefusal,
  setGroupFormDraft,
  type GroupForm,
  type NameRefusal,
} from './group-form.ts'
import styles from './dialogs.module.css'

/** The group to change, or the tasks for which a new group is made. */
export type TaskGroupTarget = { group: TaskGroup } | { taskIds: readonly string[] }

export interface TaskGroupDialogProps {
  target: TaskGroupTarget
  /**
   * Has to stop rendering the dialog, since that is `open` for as long as it is rendered. Called
   * on cancel, on dismissal and after a finished submit.
   */
  onClose: () => void
}

/** Creates a group, or changes its name and colour. Unsaved input is kept until the dialog opens again. */
export function TaskGroupDialog({ target, onClose }: TaskGroupDialogProps) {
  const t = useTranslation()
  // The dialog's own focus on opening is prevented because `TaskGroupFormFields` places the focus
  // in the name field itself.
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined} onOpenAutoFocus={(event) => event.preventDefault()}>
        <TaskGroupForm target={target} onClose={onClose}>
          <DialogHeader>
            <DialogTitle>
              {t('group' in target ? 'taskGroup.dialog.editTitle' : 'taskGroup.dialog.createTitle')}
            </DialogTitle>
          </DialogHeader>
        </TaskGroupForm>
      </DialogContent>
    </Dialog>
  )
}

interface TaskGroupFormProps extends TaskGroupDialogProps {
  /** Shown above the fields. */
  children?: ReactNode
}

/** The form of the dialog, for places that have no dialog around it. */
export function TaskGroupForm({ target, onClose, children }: TaskGroupFormProps) {
  const t = useTranslation()
  const form = useTaskGroupForm(target, onClose)
  return (
    <form className={styles.form} onSubmit={form.submit}>
      {children}
      <TaskGroupFormFields form={form} />
      <DialogFooter>
        <Button onClick={onClose}>{t('common.cancel')}</Button>
        <Button type="submit" variant="primary" loading={form.isPending}>
          {t('group' in target ? 'common.save' : 'taskGroup.dialog.create')}
        </Button>
      </DialogFooter>
    </form>
  )
}

/**
 * What the fields need of the result of `useTaskGroupForm`. `submit` and `isPending` are left to
 * the component that renders the form element.
 */
interface TaskGroupFormState extends GroupForm {
  refusal: NameRefusal | undefined
  inputId: string
  bindInput: RefObject<HTMLInputElement | null>
  setName: (name: string) => void
  setColor: (color: string | null) => void
}

export function TaskGroupFormFields({ form }: { form: TaskGroupFormState }) {
  const t = useTranslation()
  const { name, color, refusal, inputId, bindInput, setName, setColor } = form
  useAutofocusSelect(bindInput)
  return (
    <>
      <Field
        label={t('taskGroup.dialog.name')}
        htmlFor={inputId}
        message={refusal && { tone: 'error', text: t(`taskGroup.name.${refusal}`), focus: true }}
      >
        <Input id={inputId} ref={bindInput} value={name} onChange={(event) => setName(event.currentTarget.value)} />
      </Field>
      <Field label={t('taskGroup.dialog.colour')}>
        <ColorChoice
          aria-label={t('taskGroup.dialog.colour')}
          noneLabel={t('taskGroup.dialog.noColour')}
          value={color}
          onChange={setColor}
        />
      </Field>
    </>
  )
}

function useTaskGroupForm(target: TaskGroupTarget, onDone: () => void) {
  const group = 'group' in target ? target.group : undefined
  // The draft belongs to one group or to one selection of tasks, so input for one target doesn't
  // turn up in the form of another.
  const draftKey = 'group' in target ? editDraftKey(target.group.id) : createDraftKey(target.taskIds)
  // Until the list has been read, `submit` checks the name against an empty list.
  const { data: groups = [] } = useTaskGroups()
  // A draft wins over the saved values. The initialiser counts for the first render only: if
  // `target` or the group changes while the form is mounted, the fields keep their content.
  const [form, setForm] = useState<GroupForm>(
    () => getGroupFormDraft(draftKey) ?? { name: group?.name ?? '', color: group?.color ?? null },
  )
  // Compares the untrimmed name with the saved one, or with an empty name for a new group. A
  // change of colour alone is kept in the draft but doesn't count here.
  useUnsavedWork(form.name !== (group?.name ?? ''))
  const [refusal, setRefusal] = useState<NameRefusal>()
  const creation = useCreateTaskGroup()
  const update = useUpdateTaskGroup()
  const isPending = creation.isPending || update.isPending

  // Merges into the `form` of the current render, so fields that change together belong in one
  // call: `{ color: null }` keeps the name and clears the colour.
  function change(next: Partial<GroupForm>) {
    const changed = { ...form, ...next }
    setForm(changed)
    setGroupFormDraft(draftKey, changed)
  }
  // Without the deletion, the next opening would show the submitted input again instead of the
  // group's saved values.
  function finish() {
    deleteGroupFormDraft(draftKey)
    onDone()
  }
  return {
    ...form,
    refusal,
    isPending,
    inputId: useId(),
    bindInput: useRef<HTMLInputElement>(null),
    // A refusal is about the name, so typing a new one removes the message, while choosing a
    // colour leaves it.
    setName(name: string) {
      setRefusal(undefined)
      change({ name })
    },
    setColor: (color: string | null) => change({ color }),
    submit: (event: FormEvent) => {
      event.preventDefault()
      const refused = nameRefusal(form.name, groups, group)
      // Set before the early return, so that a refusal is shown, and one from an earlier attempt
      // goes away once the name passes.
      setRefusal(refused)
      // Without the check of `isPending`, submitting twice before the answer could create two
      // groups.
      if (refused || isPending) return
      const name = form.name.trim()
      if ('taskIds' in target) {
        creation.mutate({ name, color: form.color, taskIds: [...target.taskIds] }, { onSuccess: finish })
        return
      }
      // Without a patch there is nothing to send, and the form finishes as after a success.
      const patch = groupPatch(target.group, name, form.color)
      if (patch) update.mutate({ groupId: target.group.id, ...patch }, { onSuccess: finish })
      else finish()
    },
  }
}
