/**
 * Both do nothing in the browser, so shared code can call them without asking for the platform.
 */
export function hold_splash() {}
export function hide_splash() {}
