import type { QuickJSWASMModule } from 'quickjs-emscripten-core';

export function load_quickjs(): Promise<QuickJSWASMModule>;
