/*
 * Runs the real Jira form in a browser against a faked client. The project list is held back at
 * first, so the test can look at the menu while it loads, then lets the answer through and picks a
 * project. It checks that the site is filled in by that choice alone and that the project reaches
 * the finished query.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { queryOf, stateOfTrigger, type EditorState } from './editor-state.ts'
import { WhenFields } from './when-fields.tsx'

/**
 * Stands in for the parent of the fields: it merges their changes into the state and prints the
 * resulting query, where the test can read it.
 */
function Editor() {
  const [state, setState] = useState((): EditorState => {
    // A new trigger starts as a schedule, so the provider is replaced to get the Jira fields.
    const empty = stateOfTrigger(undefined, noLaunchOverrides)
    return { ...empty, form: { ...empty.form, provider: 'jira' } }
  })
  return (
    <>
      <WhenFields
        id="when"
        state={state}
        sourceError={undefined}
        siteError={undefined}
        onChange={(changes) => setState({ ...state, ...changes })}
      />
      <output>{queryOf(state)}</output>
    </>
  )
}

test('a project of Jira brings its site with it, and none is missed while they load', async () => {
  const answer = { providerId: 'jira', warnings: [] } as const
  // Keeps the projects pending until the test resolves it, so the loading stage doesn't depend on
  // timing.
  const hostAnswers = Promise.withResolvers<void>()
  await openTestWindow({
    pages: { dashboard: Editor },
    client: {
      provider: {
        listProviders: async () => [{ id: 'jira', name: 'Jira', connected: true, connections: [] }] as never,
        getProviderVisibility: async () => ({
          instanceId: 'i',
          generation: 1,
          revision: 1,
          status: 'ready',
          hidden: {},
        }),
        listOrgs: async () =>
          ({ ...answer, orgs: [{ ...answer, id: '1', name: 'acme', url: 'https://acme.atlassian.net' }] }) as never,
        async listProviderProjects() {
          await hostAnswers.promise
          const url = 'https://acme.atlassian.net/browse/GO'
          return { ...answer, projects: [{ ...answer, id: '7', org: 'acme', project: 'GO', name: 'Go', url }] } as never
        },
      },
    },
  })
  await page.getByRole('button', { name: 'Projects' }).click()
  await expect.element(page.getByText('Loading...')).toBeVisible()
  // query looks once and doesn't wait. That is enough here, as the line before has already waited
  // for the loading text.
  expect(page.getByText('Nothing found').query()).toBeNull()
  hostAnswers.resolve()
  await page.getByRole('option', { name: 'GO' }).click()
  // Nobody has typed a site, so this value can only come with the chosen project.
  await expect.element(page.getByLabelText('Jira site')).toHaveValue('acme.atlassian.net')
  await page.screenshot({ path: '../../../../.cache/screenshots/automation-jira.png' })
  await expect.element(page.getByText('project = "GO"')).toBeVisible()
})
