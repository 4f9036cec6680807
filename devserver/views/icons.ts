const svg = (path: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${path}</svg>`;

/** The icons by key. An icon's id is its position in this list, counted from 1. */
export const icons = new Map([
  ['people', svg('<circle cx="12" cy="8" r="4"/><path d="M4 21c1-5 15-5 16 0"/>')],
  ['box', svg('<path d="M3 7l9-4 9 4v10l-9 4-9-4zM3 7l9 4 9-4M12 11v10"/>')],
  [
    'cart',
    svg('<path d="M3 4h3l3 11h9l3-8H7"/><circle cx="10" cy="20" r="1"/><circle cx="17" cy="20" r="1"/>'),
  ],
  ['check', svg('<path d="M4 12l5 5L20 6"/>')],
  ['file', svg('<path d="M6 2h8l5 5v15H6zM14 2v5h5"/>')],
]);
