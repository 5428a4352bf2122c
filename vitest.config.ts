import { mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import type { Plugin } from 'vite'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { bundledTests } from './test/bundled-tests.ts'

/** Tests wait for real processes and browsers; a busy machine is no fault. */
const patientMs = 60_000
/** Each wait ends long before its test does, and so says what it waited for. */
const expectations = { poll: { timeout: patientMs } }
const setupFiles = ['test/patient-waits.ts']
/** Whole values in messages: a value that was cut off hides why a test failed. */
const chaiConfig = { truncateThreshold: 2000 }

/** Tests whose modules Vite has to prepare: pages hold JSX and styles, and the last two replace a module. */
const transformed = [
  'src/ui/**/*.test.ts',
  'src/backend/agents/terminal/terminal-rules.test.ts',
  'src/backend/server/handlers/git/without-git.test.ts',
]

/** To start a process, Linux copies the tables of its parent's memory. Large pages make them short, and git's many starts cheap. */
process.env.GLIBC_TUNABLES ??= 'glibc.malloc.hugetlb=1'

const home = mkdtempSync(join(tmpdir(), 'orvane-home-'))
process.once('exit', () => rmSync(home, { recursive: true, force: true }))

const onNode = {
  environment: 'node',
  // Files share a process, and so what it has loaded; each stands for itself all the same.
  isolate: false,
  env: {
    // No test meets the agent programs and logins of this machine.
    ORVANE_AGENTS: 'none',
    // Each back end asks the person's shell for its environment, and theirs may load much at its start.
    HOME: home,
    USERPROFILE: home,
    npm_config_userconfig: process.env.npm_config_userconfig ?? join(homedir(), '.npmrc'),
    // What Node compiled for one test file or program of ours serves the next.
    NODE_COMPILE_CACHE: fileURLToPath(new URL('.cache/compiled', import.meta.url)),
  },
  setupFiles: [...setupFiles, 'test/report-failures.ts'],
  chaiConfig,
  // Some run git hundreds of times, beside tests that open windows.
  testTimeout: 5 * patientMs,
  hookTimeout: 5 * patientMs,
  expect: expectations,
}

/**
 * No source changes while the tests of the pages run, so a browser asks for each module once. Else each file of tests would
 * ask for its thousand modules anew, and most of the time would go into that.
 */
const keptModules = (): Plugin => ({
  name: 'kept-modules',
  configureServer({ middlewares }) {
    middlewares.use((_request, response, next) => {
      const setHeader = response.setHeader.bind(response)
      response.setHeader = (name, value) =>
        setHeader(name, name === 'Cache-Control' && value === 'no-cache' ? 'max-age=86400' : value)
      next()
    })
  },
})

/** What this run bundles for the browser. Files that are watched stay as they are written. */
let pageTests: string[] = []

/**
 * Whole stories start a server, a browser and agents each: they are spread over most of the run, for one that began
 * among the last files would go on for minutes beside idle cores.
 */
class StoriesSpread extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const bundled = this.ctx.config.watch ? [] : files
    pageTests = bundled.map(({ moduleId }) => moduleId).filter((file) => file.endsWith('.test.tsx'))
    const isStory = ({ moduleId, project }: TestSpecification) => moduleId.startsWith(`${project.config.root}/test/`)
    const { true: stories = [], false: others = [] } = Object.groupBy(await super.sort(files), (each) =>
      isStory(each) ? 'true' : 'false',
    )
    const distance = Math.max(1, Math.floor((0.7 * others.length) / stories.length))
    const spread = others.flatMap((each, index) => [
      ...(index % distance === 0 ? stories.slice(index / distance, index / distance + 1) : []),
      each,
    ])
    return [...spread, ...stories.slice(Math.ceil(others.length / distance))]
  }
}

export default defineConfig({
  test: {
    attachmentsDir: '.cache/failed-tests/attachments',
    sequence: { sequencer: StoriesSpread },
    // Vitest reads it here alone, not in the project that has the browser.
    browser: { connectTimeout: 5 * patientMs },
    projects: [
      {
        test: {
          ...onNode,
          name: 'node',
          include: ['src/**/*.test.ts', 'test/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: transformed,
          setupFiles: ['test/quick-imports.ts', ...onNode.setupFiles],
          // Node runs our TypeScript as it is, also in the product.
          experimental: { viteModuleRunner: false, nodeLoader: false },
        },
      },
      { test: { ...onNode, name: 'transformed', include: transformed } },
      {
        // Checkouts that share their packages would take each other's prepared ones away in the middle of a test.
        cacheDir: '.cache/vite',
        plugins: [keptModules(), bundledTests(() => pageTests), react()],
        // A package that is found late makes Vite reload the page in the middle of a test.
        optimizeDeps: { entries: ['src/ui/**/*.tsx'] },
        test: {
          name: 'pages',
          include: ['src/**/*.test.tsx'],
          setupFiles,
          chaiConfig,
          testTimeout: 5 * patientMs,
          hookTimeout: 5 * patientMs,
          expect: expectations,
          browser: {
            enabled: true,
            headless: true,
            screenshotDirectory: '.cache/failed-tests',
            provider: playwright({
              launchOptions: { executablePath: findBrowser() ?? undefined },
              actionTimeout: patientMs,
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
