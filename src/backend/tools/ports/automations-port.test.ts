/*
 * Checks that projects and orgs on one host become a single site, whatever the case of the host,
 * and that repeated projects count once.
 */
import { expect, test } from 'vitest'
import { groupJiraSites } from './automations-port.ts'

test('each Jira host is one site, with the keys of its projects', () => {
  const orgs = [{ name: 'Zeta', url: 'https://a.test' }, { name: 'Nowhere' }, { name: 'Alpha' }]
  const project = { org: 'Alpha', project: 'APP', url: 'https://A.test/browse/APP' }
  expect(groupJiraSites(orgs, [project, project])).toEqual([{ name: 'Alpha', host: 'a.test', projectKeys: ['APP'] }])
})
