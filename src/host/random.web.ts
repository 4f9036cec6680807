/** Empty: browsers have `crypto.getRandomValues`. */
export {};
