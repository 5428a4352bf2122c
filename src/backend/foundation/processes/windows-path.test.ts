/*
 * Checks how a printed registry value is merged into a process's search path, with PowerShell's
 * answer built by hand.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '../logging/testing/recording-logger.ts'
import { takeRegistryPath } from './windows-path.ts'

/**
 * The second entry has a leading blank and small letters, yet counts as the registry's
 * `C:\Windows`, so it isn't added again.
 */
const before = 'C:\\Ours; c:\\windows'
const printed = (path: string) => ({ stdout: `${Buffer.from(path).toString('base64')}\r\n` })

test.each([
  { name: 'new folders', run: printed('C:\\Windows;;C:\\Jürgen'), after: 'C:\\Windows;C:\\Jürgen;C:\\Ours' },
  { name: 'an empty value', run: printed(' ; '), after: before },
  { name: 'half an answer', run: { ...printed('C:\\Win'), exitCode: 1, timedOut: true as const }, after: before },
])('the search path after the registry gave $name', ({ run, after }) => {
  const env = { Path: before }
  takeRegistryPath({ stderr: '', exitCode: 0, ...run }, env, createRecordingLogger().logger)
  expect(env).toEqual({ Path: after })
})
