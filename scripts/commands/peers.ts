export { default } from '#test/peers/run.ts'
