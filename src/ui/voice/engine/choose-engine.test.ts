/*
 * Checks the three decisions about engines as plain functions, without a page or a graphics
 * processor. Tables cover which engine is proposed and which installed one a dictation uses; a
 * last test covers how the graphics processor limits the installed ones. Each row names only what
 * differs from a shared base, in which nothing is installed.
 */
import { expect, test } from 'vitest'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import {
  adjustForGpu,
  chooseDictatingEngine,
  chooseVoiceEngine,
  type EngineChoiceInputs,
  type EngineStates,
} from './choose-engine.ts'

const absent = { 'qwen3-asr-0.6b': 'absent', 'qwen3-asr-1.7b': 'absent' } as const
const states: EngineStates = { whisper: 'absent', qwen: absent, parakeet: 'absent' }
/**
 * Unchanged, these inputs propose Parakeet: `q4f16` and English both suit it, and every engine is
 * pinned.
 */
const inputs: EngineChoiceInputs = { ...states, stored: null, gpu: 'q4f16', language: 'en', isPinned: () => true }
/**
 * With this as `isPinned`, a proposed Qwen gives way to Parakeet, or to Whisper where Parakeet
 * can't run.
 */
const isQwenless = (engine: VoiceEngineChoice) => !engine.startsWith('qwen')

test.each<[string, Partial<EngineChoiceInputs>, VoiceEngineChoice | undefined]>([
  ['the setting is being read', { stored: undefined }, undefined],
  ['the person chose, though it is absent', { stored: 'qwen3-asr-1.7b' }, 'qwen3-asr-1.7b'],
  ['an unknown choice is stored', { stored: 'other' }, 'parakeet'],
  ['Whisper is installed', { whisper: 'ready' }, 'whisper'],
  ['there is no graphics processor', { gpu: 'unsupported' }, 'whisper'],
  ['the graphics processor is silent', { gpu: 'gpu-unresponsive' }, 'qwen3-asr-0.6b'],
  ['that, and Qwen can not be downloaded', { gpu: 'gpu-unresponsive', isPinned: isQwenless }, 'whisper'],
  ['a model is still being read', { parakeet: 'checking' }, undefined],
  ['the other Qwen is ready', { qwen: { ...absent, 'qwen3-asr-0.6b': 'ready' } }, 'qwen3-asr-0.6b'],
  ['a Qwen is unreadable', { qwen: { ...absent, 'qwen3-asr-0.6b': 'unreadable' } }, 'qwen3-asr-1.7b'],
  ['Parakeet does not know the language', { language: 'ja' }, 'qwen3-asr-1.7b'],
  [
    'that, and Qwen can not be downloaded',
    { language: 'ja', isPinned: isQwenless, parakeet: 'unsupported' },
    'whisper',
  ],
])('what is proposed when %s', (_when, given, engine) => {
  expect(chooseVoiceEngine({ ...inputs, ...given })).toBe(engine)
})

// Undefined means that a state is still being read, null that nothing installed will do. A ready
// Parakeet doesn't stand in for a chosen Whisper, hence null in the third row; for a chosen Qwen
// it does, and goes before Whisper.
test.each<[VoiceEngineChoice | undefined, Partial<EngineStates>, VoiceEngineChoice | null | undefined]>([
  [undefined, {}, undefined],
  ['whisper', {}, null],
  ['whisper', { parakeet: 'ready' }, null],
  ['whisper', { parakeet: 'checking' }, undefined],
  ['parakeet', { parakeet: 'checking' }, undefined],
  ['qwen3-asr-1.7b', { qwen: { ...absent, 'qwen3-asr-0.6b': 'ready' } }, 'qwen3-asr-0.6b'],
  ['qwen3-asr-1.7b', { parakeet: 'ready', whisper: 'ready' }, 'parakeet'],
  ['qwen3-asr-1.7b', { whisper: 'ready' }, 'whisper'],
])('with %s chosen and %o, a dictation uses %s', (selected, given, engine) => {
  expect(chooseDictatingEngine(selected, { ...states, ...given })).toBe(engine)
})

test('what is installed does not run without the graphics processor', () => {
  const ready: EngineStates = { whisper: 'ready', qwen: { ...absent, 'qwen3-asr-0.6b': 'ready' }, parakeet: 'ready' }
  expect(adjustForGpu(ready, 'unsupported')).toMatchObject({ whisper: 'ready', parakeet: 'unsupported' })
  // The processor's state replaces even `ready`, so an installed Qwen isn't picked for a
  // dictation.
  expect(adjustForGpu(ready, 'gpu-unresponsive').qwen['qwen3-asr-0.6b']).toBe('gpu-unresponsive')
  // `q4` rules out Parakeet alone; the states of Qwen pass through unchanged.
  expect(adjustForGpu(ready, 'q4').parakeet).toBe('unsupported')
  expect(adjustForGpu(ready, 'q4f16')).toEqual(ready)
})
