import { execFileSync } from 'node:child_process'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

/** Set by the set-up script; a bare `vitest` run looks on the path itself. */
function browserPath(): string {
  if (process.env.ORVANE_BROWSER) return process.env.ORVANE_BROWSER
  return execFileSync('sh', ['-c', 'command -v chromium || command -v google-chrome || command -v chromium-browser'], {
    encoding: 'utf8',
  }).trim()
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['src/**/*.test.ts', 'test/**/*.test.ts', 'scripts/**/*.test.ts'],
          environment: 'node',
          testTimeout: 20_000,
        },
      },
      {
        plugins: [react()],
        test: {
          name: 'pages',
          include: ['src/**/*.test.tsx'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: browserPath() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
