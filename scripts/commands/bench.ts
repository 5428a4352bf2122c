export { default } from '#test/bench/run.ts'
