export { default } from '#test/soak/run.ts'
