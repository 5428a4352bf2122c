/*
 * Checks the wording of failures with the English translator, so the expected texts are real
 * sentences and not message keys. The tables cover blocks by an organisation, prompts that failed
 * to send and refused changes between chat and terminal, with the fallbacks for missing data and
 * an unknown reason.
 */
import { expect, test } from 'vitest'
import type { ModeCap } from '#common/agents/mode-cap.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { sendFailureMessage, strategySwitchUnavailableText } from './failure-texts.ts'
import { orgBlockedTitles, orgCapViolation, type LaunchSelection } from '#ui/work/agents/organisation.ts'

/**
 * In the titles, the level ask reads as Ask first and the strategy acp as Chat.
 */
const blockedMode = { adapterName: 'One', orgName: 'Acme', strategy: 'acp', maxLevel: 'ask' }

test.each([
  {
    name: 'names a mode by its id',
    data: { ...blockedMode, modeId: 'wild' },
    title: "wild isn't allowed by Acme. Pick Ask first or lower.",
  },
  {
    name: 'says when no mode is left',
    data: { ...blockedMode, modeId: null, modeName: 'Wild' },
    title: 'Acme allows up to Ask first. One has no mode at that level or lower in Chat.',
  },
])('a block by the organisation $name', ({ data, title }) => {
  expect(orgBlockedTitles(t, new CodedError('agent_mode_blocked_by_org', '', { data }))).toBe(title)
})

test('of a launch, the first choice is named that the organisation does not allow', () => {
  const orgModeCap: ModeCap = {
    orgName: 'Acme',
    maxLevel: 'ask',
    allowedModes: { acp: ['careful'], terminal: [] },
    blockedOptions: { acp: [{ id: 'guard', value: 'off' }], terminal: [] },
  }
  const check = (selection: LaunchSelection) => orgCapViolation(t, { orgModeCap }, selection)
  const configOptions = [
    { id: 'guard', name: 'Guard', category: null },
    { id: 'm', name: 'Mode', category: 'mode' },
  ] as const
  // The option fast is in neither configOptions nor blockedOptions, so it is passed over and guard
  // is the first to be named.
  const configOverrides = { fast: true, guard: 'off' }
  expect(check({ overrides: { modeId: 'careful', configOverrides }, configOptions })).toBe(
    "Guard isn't allowed by Acme. Turn it off to continue.",
  )
  // The option m has the category mode, so its value is checked as a mode; wild is named although
  // guard is still off.
  expect(check({ overrides: { configOverrides: { ...configOverrides, m: 'wild' } }, configOptions })).toContain('wild')
  expect(orgCapViolation(t, {}, { overrides: { modeId: 'wild' } })).toBeNull()
})

/**
 * The fixed message shows up in a result only when the error's own words were used.
 */
const errorOf = (code: string, data?: unknown) => new CodedError(code, 'In its own words.', { data })

test.each([
  { error: errorOf('attachment_missing', { name: 'a.png' }), message: /a\.png/ },
  { error: errorOf('attachment_missing'), message: /own words/ },
  {
    error: errorOf('upload_refused', { reason: 'too_large', bytes: 3_145_728, limit: 2_097_152 }),
    message: /3 MB.*2 MB/,
  },
  { error: errorOf('prompt_not_sent'), message: /own words/ },
  { error: errorOf('invalid_request'), message: /back in the composer/ },
  { error: new Error('ECONNRESET'), message: /back in the composer/ },
])('a prompt that failed with $error.code says $message', ({ error, message }) => {
  // The prompt counts as restored here, so the general text says that it is back in the composer.
  expect(sendFailureMessage(error, t, 'One', true)).toMatch(message)
})

test.each([
  { reason: undefined, text: 'The session stayed as it was.' },
  {
    reason: { reason: 'launch-failed', stopped: true, detail: 'No terminal' },
    text: 'The session was stopped: No terminal',
  },
  { reason: { reason: 'history-missing', stopped: true }, text: expect.stringContaining('was stopped') as string },
  { reason: { reason: 'elsewhere' }, text: null },
])('a switch that is not possible says why: $text', ({ reason, text }) => {
  // Uses toEqual because one expected text is a stringContaining matcher, which toBe would compare
  // by identity.
  expect(strategySwitchUnavailableText(reason, t)).toEqual(text)
})
