/** Browsers bring a strong random source. */
export {};
