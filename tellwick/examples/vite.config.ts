import react from '@vitejs/plugin-react'
import { defaultClientConditions, defineConfig } from 'vite'

/** The examples know the package by its name, and get its sources here. */
export default defineConfig({
  plugins: [react()],
  resolve: { conditions: ['tellwick-source', ...defaultClientConditions] },
})
