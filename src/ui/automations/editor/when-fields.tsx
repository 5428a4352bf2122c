/*
 * Renders the part of the automation editor that chooses a source and describes what to watch for
 * there: a schedule, or a GitHub or Jira query made in a builder or typed as text. The editor's
 * state belongs to the caller, and each edit goes up through onChange as a partial change and
 * comes back in the next render. Two things stay local: whether the replace dialog is open, and
 * the text and view left behind at each source. Moving from builder to text writes the query out.
 * Moving back has to parse the text, or ask before the builder takes its place.
 */
import { useRef, useState } from 'react'
import { automationProviders } from '#common/automations/automation.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openConnectDialog } from '#ui/providers/connect/connect-requests.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import styles from '../automations.module.css'
import { useJiraSites } from '../query/use-jira-sites.ts'
import { parseJql } from '../query/jql.ts'
import { queryOf, type EditorState } from './editor-state.ts'
import { GitHubBuilder } from './github-builder.tsx'
import { JiraBuilder } from './jira-builder.tsx'
import { ScheduleFields } from './schedule-fields.tsx'

interface WhenFieldsProps {
  id: string
  state: EditorState
  /**
   * Appears under the text area in the raw view and as an alert below the fields in the builder
   * view, so it has a place in either.
   */
  sourceError: PlainMessageKey | undefined
  siteError: PlainMessageKey | undefined
  /**
   * Takes top-level keys of the state, so a nested object such as form has to be sent whole.
   */
  onChange: (changes: Partial<EditorState>) => void
}

/** What fires the automation. */
export function WhenFields({ id, state, sourceError, siteError, onChange }: WhenFieldsProps) {
  const t = useTranslation()
  // The view has not changed yet while the dialog is open, so closing it needs no undo.
  const [asksToReplace, setAsksToReplace] = useState(false)
  /** What stood there for the other sources, for whoever comes back to one. */
  const left = useRef(new Map<EditorState['form']['provider'], Pick<EditorState, 'queryView'> & { query: string }>())
  const { data: providers } = useProvidersQuery()
  const { form, queryView } = state
  const { provider, domain } = form
  // The hook has to run on every render, so the reads are switched off by argument for the other
  // sources.
  const jira = useJiraSites(provider === 'jira')
  // The current provider stays on offer even when its account is no longer connected, so that an
  // existing automation still shows its source. While the providers are loading, just the schedule
  // and the current one pass.
  const offered = automationProviders.filter(
    (each) => each === 'schedule' || each === provider || providers?.some((row) => row.id === each && row.connected),
  )
  // Copies the rest of the form from this render, since a bare { query } would drop the provider,
  // the domain and the other fields.
  const setForm = (changes: Partial<EditorState['form']>) => onChange({ form: { ...form, ...changes } })

  // Going to raw replaces the text with what the builder's state says now. Going to the builder
  // has three outcomes: text that parses fills the Jira model, other text that is not blank opens
  // the dialog and leaves the view alone, and blank text switches at once.
  function showView(view: EditorState['queryView']): void {
    if (view === 'raw') return onChange({ queryView: view, form: { ...form, query: queryOf(state) } })
    // GitHub text has no parser here, so any that is not blank leads to the dialog. For Jira,
    // project = "ABC" AND statusCategory != Done parses, while project = "ABC" alone gives null
    // because parseJql wants a status clause.
    const parsed = provider === 'jira' ? parseJql(form.query) : null
    if (parsed) onChange({ queryView: view, jira: parsed })
    else if (form.query.trim()) setAsksToReplace(true)
    else onChange({ queryView: view })
  }
  return (
    <>
      {providers && offered.length === 1 && (
        <div className={styles.sources}>
          <span className={styles.hint}>{t('automations.editor.connect')}</span>
          {(['github', 'jira'] as const).map((each) => (
            <Button key={each} size="xs" onClick={({ currentTarget }) => openConnectDialog(each, currentTarget, null)}>
              {t('providers.connect.title', { provider: providerNames[each] })}
            </Button>
          ))}
        </div>
      )}
      {offered.length > 1 && (
        <SegmentedControl
          aria-label={t('automations.editor.provider')}
          value={provider}
          options={offered.map((value) => ({
            value,
            label: value === 'schedule' ? t('automations.source.schedule') : providerNames[value],
          }))}
          onChange={(value) => {
            // Stored under the provider being left, before the change goes up. The builder models
            // need no such copy, as github and jira have separate keys in the state. A ref is
            // enough because nothing on screen depends on the map.
            left.current.set(provider, { query: form.query, queryView: state.queryView })
            // A source not visited before starts with empty text in the builder view. The schedule
            // has no view switch, so it stays at 'builder', which lets the alert at the end show
            // its error as well.
            const { query = '', queryView = 'builder' } = left.current.get(value) ?? {}
            // Provider, text and view travel in one change, so no render pairs one source's query
            // with another source's name.
            onChange({ form: { ...form, provider: value, query }, queryView })
          }}
        />
      )}
      {provider === 'schedule' ? (
        <ScheduleFields
          schedule={state.schedule}
          rawRule={state.rawRule}
          onChange={(schedule) => onChange({ schedule, rawRule: undefined })}
        />
      ) : (
        <>
          {provider === 'jira' && (
            <Field
              label={t('aiTriggers.builder.site')}
              htmlFor={`${id}-site`}
              message={siteError && { tone: 'error', text: t(siteError) }}
            >
              <Input
                id={`${id}-site`}
                list={`${id}-sites`}
                spellCheck={false}
                placeholder="acme.atlassian.net"
                value={domain ?? ''}
                onChange={(event) => setForm({ domain: event.target.value })}
              />
              <datalist id={`${id}-sites`}>
                {jira.sites.map(({ host, name }) => (
                  <option key={host} value={host}>
                    {name}
                  </option>
                ))}
              </datalist>
            </Field>
          )}
          <SegmentedControl
            aria-label={t('automations.editor.view.label')}
            value={queryView}
            options={(['builder', 'raw'] as const).map((value) => ({
              value,
              label: t(`automations.editor.view.${value}`),
            }))}
            onChange={showView}
          />
          {queryView === 'raw' ? (
            <Field
              label={t('automations.editor.query')}
              htmlFor={`${id}-query`}
              message={sourceError && { tone: 'error', text: t(sourceError) }}
            >
              <TextArea
                id={`${id}-query`}
                rows={3}
                spellCheck={false}
                className={styles.query}
                value={form.query}
                onChange={(event) => setForm({ query: event.target.value })}
              />
            </Field>
          ) : provider === 'github' ? (
            <GitHubBuilder
              model={state.github}
              error={sourceError ?? null}
              onChange={(github) => onChange({ github })}
            />
          ) : (
            <JiraBuilder
              model={state.jira}
              sites={jira.sites}
              projects={jira.projects}
              read={jira.read}
              domain={domain}
              onChange={(model, host) => onChange({ jira: model, form: { ...form, domain: host } })}
            />
          )}
        </>
      )}
      {sourceError && queryView === 'builder' && (
        <p role="alert" tabIndex={-1} aria-invalid className={styles.problem}>
          {t(sourceError)}
        </p>
      )}
      <ConfirmDialog
        open={asksToReplace}
        title={t('automations.editor.replace.title')}
        description={t('automations.editor.replace.body')}
        confirmLabel={t('automations.editor.replace.confirm')}
        onConfirm={() => {
          // The flag lives apart from the editor's state, so the change below would not close the
          // dialog.
          setAsksToReplace(false)
          // Changes the view and nothing else: the builder shows the model the state still holds,
          // with nothing taken over from the typed text.
          onChange({ queryView: 'builder' })
        }}
        onClose={() => setAsksToReplace(false)}
      />
    </>
  )
}
