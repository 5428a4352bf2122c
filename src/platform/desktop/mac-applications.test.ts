import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { arrangeMacApplications } from './mac-applications.ts'

/**
 * A program as scripts see it on a Mac: a 64-bit number is a text, and a method without arguments runs when it is
 * named.
 */
const createProgram = (processIdentifier: number, activationPolicy: string) => ({
  processIdentifier,
  activationPolicy,
  state: 'as before',
  get hide() {
    return (this.state = 'hidden')
  },
  get unhide() {
    return (this.state = 'shown')
  },
})

test.each([
  { what: 'hide', states: ['hidden', 'as before', 'as before'] },
  { what: 'hide-others', states: ['as before', 'hidden', 'as before'] },
  { what: 'show-all', states: ['shown', 'shown', 'as before'] },
] as const)('on a Mac, $what reaches the programs with windows that it is meant for', async ({ what, states }) => {
  const programs = [createProgram(7, '0'), createProgram(8, '0'), createProgram(9, '1')]
  const runningApplications = { count: '3', objectAtIndex: (index: number) => programs[index] }
  const $ = { NSWorkspace: { sharedWorkspace: { runningApplications } } }
  await arrangeMacApplications(7, what, async (script, input) => {
    runInNewContext(script, { input, $, ObjC: { import() {} } })
    return { stdout: '', stderr: '', exitCode: 0 }
  })
  expect(programs.map(({ state }) => state)).toEqual(states)
})
