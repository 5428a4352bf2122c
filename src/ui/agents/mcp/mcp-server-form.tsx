/*
 * Draws the dialog that adds an MCP server to an agent's configuration or changes one, and sends
 * the result to the backend. One object holds the text of the fields; each render derives from it
 * the fields to show, their problems and whether empty ones keep what is stored. Submitting stops
 * at the first shown field with a problem, and otherwise turns the values into a definition that
 * goes out with the target, scope and name. The name field and the scope choice are drawn only for
 * a new server, so a change can't rename or move one.
 */
import { useId, useState, type FormEvent } from 'react'
import type {
  McpListing,
  McpScope,
  McpServerAddress,
  McpServerChange,
  McpTarget,
  McpTransport,
} from '#common/agents/mcp-servers.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useDiscardQuestion } from '#ui/components/primitives/dialog/discard-question.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './mcp.module.css'
import {
  checkServerForm,
  emptyServerForm,
  enteredChange,
  fieldsOf,
  type ServerField,
  type ServerFormValues,
} from './server-form-values.ts'
import { useMcpChange } from './use-mcp-changes.ts'

interface McpServerFormProps {
  target: McpTarget
  agentName: string
  listing: Pick<McpListing, 'addScopes' | 'addTransports'>
  /** The server to change; missing when one is added. Its details may hold secrets, so the page doesn't know them. */
  server?: { name: string; scope: McpScope; transport: McpTransport | null }
  /**
   * Gets scope and name joined by a colon, such as "user:files", and is called before onClose.
   */
  onSaved: (id: string) => void
  onClose: () => void
}

/**
 * What one save carries: the server's address, and beside it the definition and the mode, which
 * are split off again before the call.
 */
interface Saving extends McpServerAddress {
  definition: McpServerChange
  replace: boolean
}

/** Adds a server to an agent's configuration, or changes one that is there. */
export function McpServerForm({ target, agentName, listing, server, onSaved, onClose }: McpServerFormProps) {
  const t = useTranslation()
  const id = useId()
  const { addScopes, addTransports } = listing
  // A changed server keeps its scope. A new one starts with the first scope that can be added to,
  // or "user" if the listing names none.
  const [scope, setScope] = useState<McpScope>(server?.scope ?? addScopes[0] ?? 'user')
  // The values the form opened with. They have no setter, so they stay the measure for unsaved
  // edits even if the server prop changes while the dialog is open.
  const [first] = useState<ServerFormValues>({
    ...emptyServerForm,
    transport: server?.transport ?? addTransports[0] ?? 'stdio',
    name: server?.name ?? '',
  })
  const [values, setValues] = useState(first)
  // Problems are worked out from the start but shown only after the first try to submit, so an
  // untouched form isn't full of errors.
  const [wasSent, setSent] = useState(false)
  const { transport } = values
  // Stored values that aren't shown can only be kept while the kind of transport stays the same.
  const keeps = server?.transport != null && (server.transport === 'stdio') === (transport === 'stdio')
  const problems = checkServerForm(values, keeps)
  // The name is part of a server's address, so it is left out of the fields when one is changed.
  const fields = fieldsOf(transport).filter((field) => !server || field !== 'name')

  // "replace" goes into the request only when it is true; for a new server the key is absent. The
  // scope and name reported to onSaved are those that were sent, with the name already trimmed.
  const save = useMcpChange(
    (agent, { definition, replace, ...ref }: Saving) =>
      agent.addMcpServer(replace ? { ...ref, definition, replace } : { ...ref, definition: definition as never }),
    server ? 'mcp.manager.editFailed' : 'mcp.manager.addFailed',
    (_queryClient, saved) => {
      onSaved(`${saved.scope}:${saved.name}`)
      onClose()
    },
  )
  // Only the fields now shown are compared with their first values, so closing an untouched form
  // doesn't ask whether to discard it.
  const { close, question } = useDiscardQuestion({
    edited: fields.some((field) => values[field] !== first[field]),
    goesWithPage: true,
    description: t('mcp.manager.form.discardBody'),
    onClose,
  })
  function submit(event: FormEvent): void {
    event.preventDefault()
    // The form can also be submitted from the keyboard, so a running save is guarded here and not
    // just by the look of the button.
    if (save.isPending) return
    setSent(true)
    const first = fields.find((field) => problems[field])
    // The id must match the one drawField gives its input, or the focus goes nowhere. Nothing is
    // sent while a shown field has a problem.
    if (first) return document.getElementById(`${id}-${first}`)?.focus()
    const definition = enteredChange(values)
    save.mutate({ ...target, scope, name: values.name.trim(), definition, replace: server !== undefined })
  }
  // Takes just the fields that changed. Resetting the mutation removes the error of the last save,
  // which was about values that are no longer there.
  const change = (entered: Partial<ServerFormValues>) => {
    setValues({ ...values, ...entered })
    save.reset()
  }

  // While stored values are kept, each field counts as optional, since an empty one can stand for
  // "as before". Otherwise only those in the set below may stay empty. The first field of the
  // current transport asks for the focus when it is mounted.
  const drawField = (field: ServerField) => (
    <TextField
      key={field}
      id={`${id}-${field}`}
      field={field}
      optional={keeps || optional.has(field)}
      autoFocus={field === fields[0]}
      value={values[field]}
      problem={wasSent ? problems[field] : undefined}
      onChange={(text) => change({ [field]: text })}
    />
  )
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
      <DialogContent>
        <form className={styles.form} noValidate onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>
              {server ? t('mcp.manager.editTitle', { name: server.name }) : t('mcp.manager.add')}
            </DialogTitle>
            <DialogDescription>
              {server ? t('mcp.manager.form.keeps') : t('mcp.manager.addHelp', { agent: agentName })}
            </DialogDescription>
          </DialogHeader>
          {!server && drawField('name')}
          {addTransports.length > 1 && (
            <Field label={t('mcp.manager.form.transport')} htmlFor={`${id}-transport`}>
              <Select value={transport} onValueChange={(next) => change({ transport: next as McpTransport })}>
                <SelectTrigger id={`${id}-transport`}>
                  <SelectValue />
                </SelectTrigger>
                <SelectContent>
                  {addTransports.map((each) => (
                    <SelectItem key={each} value={each}>
                      {t(`mcp.manager.transport.${each}`)}
                    </SelectItem>
                  ))}
                </SelectContent>
              </Select>
            </Field>
          )}
          {fields.filter((field) => field !== 'name').map(drawField)}
          {!server && addScopes.length > 1 && (
            <ScopeField id={`${id}-scope`} scopes={addScopes} value={scope} onChange={setScope} />
          )}
          {save.error && (
            <p role="alert" className={styles.problem}>
              {save.error.message}
            </p>
          )}
          <DialogFooter>
            <Button onClick={close}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" loading={save.isPending}>
              {t(server ? 'mcp.manager.form.save' : 'mcp.manager.form.add')}
            </Button>
          </DialogFooter>
        </form>
        {question}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Fields that may be left empty even for a new server.
 */
const optional = new Set<ServerField>(['args', 'env', 'headers'])
/**
 * Fields drawn as a text area of two rows; the others get a single line. The members equal those
 * of the set above, but the question is another one: the kind of control, not whether it must be
 * filled.
 */
const ofManyLines = new Set<ServerField>(['args', 'env', 'headers'])

interface TextFieldProps {
  id: string
  field: ServerField
  optional: boolean
  autoFocus: boolean
  value: string
  problem: PlainMessageKey | undefined
  onChange: (text: string) => void
}

/**
 * What isn't named here, the value and the autofocus, passes straight on to the control.
 */
function TextField({ id, field, optional: isOptional, problem, onChange, ...props }: TextFieldProps) {
  const t = useTranslation()
  // One set of props serves both the text area and the input, so the two can't drift apart.
  // Spelling and completion are off because the fields take commands, addresses and names rather
  // than prose.
  const control = {
    ...props,
    id,
    spellCheck: false,
    autoComplete: 'off',
    placeholder: t(`mcp.manager.form.${field}Placeholder`),
    className: field === 'name' ? undefined : styles.code,
    // Typed by the one property it reads, so the same handler fits an input and a text area.
    onChange: ({ currentTarget }: { currentTarget: { value: string } }) => onChange(currentTarget.value),
  }
  return (
    <Field
      label={t(`mcp.manager.form.${field}`)}
      htmlFor={id}
      optional={isOptional}
      message={problem && { tone: 'error', text: t(problem) }}
    >
      {ofManyLines.has(field) ? <TextArea {...control} rows={2} /> : <Input {...control} size="md" />}
    </Field>
  )
}

interface ScopeFieldProps {
  id: string
  scopes: readonly McpScope[]
  value: McpScope
  onChange: (scope: McpScope) => void
}

/** Whether a server counts in every folder or in one. */
export function ScopeField({ id, scopes, value, onChange }: ScopeFieldProps) {
  const t = useTranslation()
  // Select can only hand back a value of the items built from "scopes", so the cast to McpScope
  // holds. The help text appears for "project" alone.
  return (
    <Field
      label={t('mcp.manager.form.scope')}
      htmlFor={id}
      help={value === 'project' && t('mcp.manager.form.projectHelp')}
    >
      <Select value={value} onValueChange={(next) => onChange(next as McpScope)}>
        <SelectTrigger id={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {scopes.map((scope) => (
            <SelectItem key={scope} value={scope}>
              {t(`mcp.manager.scope.${scope}`)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  )
}
