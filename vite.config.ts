import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** The pages. The programs beside them are bundled by `vite.programs.config.ts`. */
export default defineConfig({
  root: 'src/ui',
  plugins: [react()],
  build: { target: 'esnext', emptyOutDir: true, chunkSizeWarningLimit: 2_000 },
})
