export function runSpawnServer(): void {}
