/*
 * Edits the model of a Jira search through form controls and reports it together with the host of
 * its site. The model stores plain project names, while the picker needs keys that also tell sites
 * apart, so projects are grouped into keys on the way in and cut back to names on the way out. The
 * other fields keep the site as it is; only a choice of projects can change it.
 */
import { useId } from 'react'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../automations.module.css'
import { summarizeJqlFilters, userFields, type JqlModel } from '../query/jql.ts'
import { groupJiraProjects, type JiraProjectOption, type JiraSite } from '../query/jira-projects.ts'
import { ChoicePicker, type ChoicePickerProps } from './choice-picker.tsx'
import { ListInput } from './list-input.tsx'

interface JiraBuilderProps {
  model: JqlModel
  sites: readonly JiraSite[]
  projects: readonly JiraProjectOption[]
  /** How far the read of sites and projects is. */
  read: Pick<ChoicePickerProps, 'isLoading' | 'error'>
  /** The host of the chosen site. */
  domain: string | undefined
  /** A project brings its site with it. */
  onChange: (model: JqlModel, domain: string | undefined) => void
}

/** A search of Jira as a form. */
export function JiraBuilder({ model, sites, projects, read, domain, onChange }: JiraBuilderProps) {
  const t = useTranslation()
  const id = useId()
  // Passes the current site along, because the parent gets model and site in one call and leaving
  // it out would report no site.
  const set = (changes: Partial<JqlModel>) => onChange({ ...model, ...changes }, domain)
  const titles = { projects: t('aiTriggers.builder.projects'), missing: t('aiTriggers.builder.projects.other') }
  const { groups, chosen } = groupJiraProjects(projects, model.projects, titles, sites, domain)
  // Cuts off everything up to the first colon: x:GO gives GO. A key without a colon stays whole,
  // since indexOf gives -1 and the slice then starts at 0.
  const nameOf = (key: string) => key.slice(key.indexOf(':') + 1)

  // Gets the full new list of keys. The picker toggles one key at a time, so at most one of them
  // is new.
  function choose(next: string[]): void {
    const added = next.find((key) => !chosen.includes(key))
    // The new project decides the site. When one was only removed, added is undefined, no option
    // matches and the site stays.
    const host = groups.find(({ options }) => options.some(({ key }) => key === added))?.host ?? domain
    // A search runs on one site, so the projects of another one give way.
    const ofHost = next.filter((key) =>
      groups.some(
        (group) => (host === domain || group.host === host) && group.options.some((each) => each.key === key),
      ),
    )
    // With GO chosen on site A, picking OPS on site B makes B the host, and GO goes because its
    // group belongs to A. If the host stays the same, projects from groups of any host are kept.
    // The set is needed since two keys can end in the same name.
    onChange({ ...model, projects: [...new Set(ofHost.map(nameOf))] }, host)
  }
  // The user fields are rebuilt by filtering the full list, so they keep its order however they
  // were ticked. Toggling one takes the new value for that field and the model for the rest.
  return (
    <div className={styles.fields}>
      <Field label={t('aiTriggers.builder.projects')} htmlFor={`${id}-projects`}>
        <ChoicePicker
          id={`${id}-projects`}
          label={t('aiTriggers.builder.projects')}
          groups={groups.map(({ title, heading, options }) => ({ title: heading ?? title, options }))}
          {...read}
          chosen={chosen}
          placeholder={t('aiTriggers.builder.projects.any')}
          summary={model.projects.join(', ')}
          onChange={choose}
        />
      </Field>
      <fieldset className={styles.checks}>
        <legend>{t('aiTriggers.builder.me')}</legend>
        {userFields.map((field) => (
          <LabelledCheckbox
            key={field}
            checked={model.me.includes(field)}
            onCheckedChange={(checked) =>
              set({ me: userFields.filter((each) => (each === field ? checked : model.me.includes(each))) })
            }
            label={t(`aiTriggers.builder.me.${field}`)}
          />
        ))}
      </fieldset>
      <Field
        label={t('aiTriggers.builder.statuses')}
        htmlFor={`${id}-statuses`}
        help={t('aiTriggers.builder.statuses.hint')}
      >
        <ListInput id={`${id}-statuses`} values={model.statuses} onValuesChange={(statuses) => set({ statuses })} />
      </Field>
      <div className={styles.pair}>
        <Field label={t('aiTriggers.builder.issueTypes')} htmlFor={`${id}-types`}>
          <ListInput
            id={`${id}-types`}
            values={model.issueTypes}
            onValuesChange={(issueTypes) => set({ issueTypes })}
          />
        </Field>
        <Field label={t('aiTriggers.builder.labels')} htmlFor={`${id}-labels`}>
          <ListInput id={`${id}-labels`} values={model.labels} onValuesChange={(labels) => set({ labels })} />
        </Field>
      </div>
      <LabelledCheckbox
        className={styles.checkLine}
        checked={model.openSprint}
        onCheckedChange={(checked) => set({ openSprint: checked })}
        label={t('aiTriggers.builder.openSprint')}
      />
      <p className={styles.hint}>{summarizeJqlFilters(model, t)}</p>
    </div>
  )
}
