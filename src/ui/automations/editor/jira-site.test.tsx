import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { noLaunchOverrides } from '#ui/session/data/launch-choice.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { queryOf, stateOfTrigger, type EditorState } from './editor-state.ts'
import { WhenFields } from './when-fields.tsx'

function Editor() {
  const [state, setState] = useState((): EditorState => {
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

test('a project of Jira brings its site with it', async () => {
  const answer = { providerId: 'jira', warnings: [] } as const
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
        listProviderProjects: async () =>
          ({
            ...answer,
            projects: [
              {
                ...answer,
                id: '7',
                org: 'acme',
                project: 'GO',
                name: 'Go',
                url: 'https://acme.atlassian.net/browse/GO',
              },
            ],
          }) as never,
      },
    },
  })
  await page.getByRole('button', { name: 'Projects' }).click()
  await page.getByRole('option', { name: 'GO' }).click()
  await expect.element(page.getByLabelText('Jira site')).toHaveValue('acme.atlassian.net')
  await page.screenshot({ path: '../../../../.cache/screenshots/automation-jira.png' })
  await expect.element(page.getByText('project = "GO"')).toBeVisible()
})
