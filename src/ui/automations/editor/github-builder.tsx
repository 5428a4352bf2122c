/*
 * Edits the model of a GitHub search through form controls. The model belongs to the parent: a
 * control sends back a whole new model, and the form redraws from what it is given. Owners and
 * repositories come from the connected account and are merged with the model into the options of
 * the scope picker. That picker speaks in keys, so its answer is translated back into the model by
 * a function of its own, while the other controls replace single fields.
 */
import { useId } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useProviderOrgs, useProviderRepos } from '#ui/providers/data/lists/catalogues.ts'
import { listError } from '#ui/providers/data/lists/list-error.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import styles from '../automations.module.css'
import {
  githubStates,
  relationshipsOf,
  reviewStates,
  summarizeGitHubQueryFilters,
  type GitHubQueryModel,
  type GitHubState,
  type Relationship,
} from '../query/github-query.ts'
import { applyGitHubScopeSelection, buildGitHubScopeOptions } from '../query/github-scope.ts'
import { ChoicePicker } from './choice-picker.tsx'
import { ListInput } from './list-input.tsx'

interface GitHubBuilderProps {
  model: GitHubQueryModel
  /**
   * Only the error for a missing scope marks a control here, namely the scope picker. Other errors
   * change nothing in this form.
   */
  error: PlainMessageKey | null
  /**
   * Gets the complete model and not just the changed field, so the parent can store it as it is.
   */
  onChange: (model: GitHubQueryModel) => void
}

/** A search of GitHub as a form. */
export function GitHubBuilder({ model, error, onChange }: GitHubBuilderProps) {
  const t = useTranslation()
  // Prefix for the ids that tie labels to their controls. It differs for each mounted form, so two
  // of them on one page don't share ids.
  const id = useId()
  const { data: providers = [] } = useProvidersQuery()
  const github = providers.find((provider) => provider.id === 'github')
  // Null when GitHub isn't listed or has no primary connection. The same login goes into building
  // the options and into applying a selection, so that both mean the same account.
  const login = github?.connections.find(({ primary }) => primary)?.accountName ?? null
  // Until the providers have loaded this is false, and the help text then asks for a connection.
  const isConnected = github?.connected === true
  // Owners and repositories are asked for only with a connection. One hook takes a flag for this,
  // the other an undefined provider, because hooks can't be called conditionally.
  const orgs = useProviderOrgs('github', { enabled: isConnected })
  const repos = useProviderRepos(isConnected ? 'github' : undefined)
  // Starts from the model of this render. Two calls in one event would both build on it, and the
  // second would undo the first, so changes that belong together must go into one call.
  const set = (changes: Partial<GitHubQueryModel>) => onChange({ ...model, ...changes })
  // Lists that haven't arrived count as empty, so the picker can be used while they load. The
  // result holds the groups and the keys that are chosen, which have to be passed to the picker as
  // a pair.
  const scope = buildGitHubScopeOptions(
    { login, orgs: orgs.data?.orgs.map(({ name }) => name) ?? [], repos: repos.data?.repos ?? [] },
    model,
    {
      owners: t('aiTriggers.builder.scope.owners'),
      repos: t('aiTriggers.builder.scope.repos'),
      me: t('aiTriggers.builder.scope.me'),
      covered: (owner) => t('aiTriggers.builder.scope.covered', { owner }),
      cap: t('aiTriggers.builder.scope.cap'),
    },
  )
  // Merged, the review state and drafts are offered for pull requests only. Switching the kind
  // replaces just that field, so what was set in the hidden controls is still in the model when
  // the person switches back.
  const isPull = model.kind === 'pr'
  // The selects report plain strings. Their casts hold because the items are drawn from the same
  // lists as the types, so an item added by hand would break that. The summary of the scope joins
  // user, owners and repositories and skips a missing user: null, [acme] and [acme/web] give
  // "acme, acme/web". With none of them it is empty, and the picker shows its placeholder instead.
  return (
    <div className={styles.fields}>
      <SegmentedControl
        aria-label={t('aiTriggers.builder.kind')}
        value={model.kind}
        options={(['issue', 'pr'] as const).map((kind) => ({
          value: kind,
          label: t(`aiTriggers.builder.kind.${kind}`),
        }))}
        onChange={(kind) => set({ kind })}
      />
      <fieldset className={styles.checks}>
        <legend>{t('aiTriggers.builder.state')}</legend>
        {githubStates
          .filter((state) => isPull || state !== 'merged')
          .map((state) => (
            <LabelledCheckbox
              key={state}
              checked={model.states.includes(state)}
              onCheckedChange={() => set({ states: toggleState(model.states, state) })}
              label={t(`aiTriggers.builder.state.${state}`)}
            />
          ))}
      </fieldset>
      <div className={styles.pair}>
        <Field label={t('aiTriggers.builder.relationship')} htmlFor={`${id}-relationship`}>
          <Select value={model.relationship} onValueChange={(value) => set({ relationship: value as Relationship })}>
            <SelectTrigger id={`${id}-relationship`}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {relationshipsOf(model.kind).map((value) => (
                <SelectItem key={value} value={value}>
                  {t(`aiTriggers.builder.relationship.${value}`)}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </Field>
        {isPull && (
          <Field label={t('aiTriggers.builder.review')} htmlFor={`${id}-review`}>
            <Select
              value={model.review}
              onValueChange={(value) => set({ review: value as GitHubQueryModel['review'] })}
            >
              <SelectTrigger id={`${id}-review`}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {(['any', 'has_review', ...reviewStates] as const).map((value) => (
                  <SelectItem key={value} value={value}>
                    {t(`aiTriggers.builder.review.${value}`)}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </Field>
        )}
      </div>
      <Field
        label={t('aiTriggers.builder.scope')}
        htmlFor={`${id}-scope`}
        help={isConnected ? undefined : t('aiTriggers.builder.scope.connect')}
      >
        <ChoicePicker
          id={`${id}-scope`}
          label={t('aiTriggers.builder.scope')}
          groups={scope.groups}
          isLoading={orgs.isLoading || repos.isLoading}
          error={listError(t, 'github', orgs, repos)}
          chosen={scope.chosen}
          placeholder={t('aiTriggers.builder.scope.choose')}
          summary={[model.user, ...model.orgs, ...model.repos].filter(Boolean).join(', ')}
          invalid={error === 'aiTriggers.builder.error.scopeRequired'}
          onChange={(chosen) => onChange(applyGitHubScopeSelection(model, chosen, login))}
        />
      </Field>
      <div className={styles.pair}>
        <Field
          label={t('aiTriggers.builder.labels')}
          htmlFor={`${id}-labels`}
          help={t('aiTriggers.builder.labels.hint')}
        >
          <ListInput id={`${id}-labels`} values={model.labels} onValuesChange={(labels) => set({ labels })} />
        </Field>
        <Field label={t('aiTriggers.builder.withoutLabels')} htmlFor={`${id}-without`}>
          <ListInput
            id={`${id}-without`}
            values={model.excludeLabels}
            onValuesChange={(excludeLabels) => set({ excludeLabels })}
          />
        </Field>
      </div>
      <div className={styles.checks}>
        {isPull && (
          <LabelledCheckbox
            checked={model.excludeDrafts}
            onCheckedChange={(checked) => set({ excludeDrafts: checked })}
            label={t('aiTriggers.builder.excludeDrafts')}
          />
        )}
        <LabelledCheckbox
          checked={model.excludeBots}
          onCheckedChange={(checked) => set({ excludeBots: checked })}
          label={t('aiTriggers.builder.excludeBots')}
        />
      </div>
      <p className={styles.hint}>{summarizeGitHubQueryFilters(model, t)}</p>
    </div>
  )
}

/**
 * Returns a new list, as the model must not be changed in place. From [open], merged gives [open,
 * merged], and open after that gives [merged]. Removing the last state leaves an empty list. New
 * states go to the end, so the order is that of the clicks.
 */
const toggleState = (states: readonly GitHubState[], state: GitHubState) =>
  states.includes(state) ? states.filter((each) => each !== state) : [...states, state]
