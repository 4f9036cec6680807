import type { Values } from '../http.ts';

/** A demo user. The passwords are no secret: the server prints them when it starts. */
export interface User {
  id: number;
  email: string;
  password: string;
  name: string;
  lang: Language;
  role: number;
  /** Ids of the companies that the user works for. The user starts in the first. */
  companies: number[];
  /** May change views. */
  designer?: boolean;
  note: string;
  /** Works offline, too, and has a database with which devices synchronise. */
  offline?: boolean;
  /** Gets responses in the forms that other servers may choose. See `other-ways/`. */
  other_ways?: boolean;
}

/** Stands for visitors who haven't signed in. They read shared views. */
export const nobody: User = {
  id: 0,
  email: '',
  password: '',
  name: '',
  lang: 'en',
  role: 0,
  companies: [1],
  note: '',
};

export const users: User[] = [
  {
    id: 1,
    email: 'ana@example.com',
    password: 'demo',
    name: 'Ana Weller',
    lang: 'en',
    role: 1,
    companies: [1, 2],
    designer: true,
    note: 'English, two companies',
  },
  {
    id: 2,
    email: 'luis@example.com',
    password: 'demo',
    name: 'Luis Ortega',
    lang: 'es',
    role: 1,
    companies: [1, 2],
    note: 'Spanish, long menu names',
  },
  {
    id: 3,
    email: 'nora@example.com',
    password: 'demo',
    name: 'Nora Blank',
    lang: 'en',
    role: 3,
    companies: [1],
    note: 'no menu at all',
  },
  {
    id: 4,
    email: 'ben@example.com',
    password: 'demo',
    name: 'Ben Tanaka',
    lang: 'en',
    role: 2,
    companies: [1],
    note: 'English, warehouse: a second person at work',
  },
  {
    id: 5,
    email: 'eva@example.com',
    password: 'demo',
    name: 'Eva Lind',
    lang: 'en',
    role: 2,
    companies: [1],
    note: 'English, warehouse: works without network, too',
    offline: true,
  },
  {
    id: 6,
    email: 'tom@example.com',
    password: 'demo',
    name: 'Tom Haas',
    lang: 'en',
    role: 2,
    companies: [1],
    note: "English, warehouse: shares Eva's phone",
    offline: true,
  },
  {
    // Employees have the ids 1 to 6, so users from here on are never salespeople.
    id: 7,
    email: 'dora@example.com',
    password: 'demo',
    name: 'Dora Lindt',
    lang: 'en',
    role: 4,
    companies: [1],
    designer: true,
    note: 'English, developer: for tests, as editors have no pages',
  },
  {
    id: 8,
    email: 'rita@example.com',
    password: 'demo',
    name: 'Rita Moss',
    lang: 'en',
    role: 1,
    companies: [1, 2],
    designer: true,
    note: 'English, sales: answered as other servers would',
    offline: true,
    other_ways: true,
  },
];

export const companies = [
  { id: 1, name: 'North Harbour Trading' },
  { id: 2, name: 'Southfield Foods' },
];

export const roles = [
  { id: 1, name: 'Sales' },
  { id: 2, name: 'Warehouse' },
  { id: 3, name: 'Guest' },
  { id: 4, name: 'Development' },
];

export type Language = 'en' | 'es' | 'pt_BR';
export const is_language = (lang: unknown): lang is Language => Object.hasOwn(locales, String(lang));

export const locales: { [name: string]: Values } = {
  en: {
    lang: 'en',
    date_format: '%m/%d/%Y',
    time_format: '%H:%M:%S',
    decimal_point: '.',
    thousands_sep: ',',
  },
  es: {
    lang: 'es',
    date_format: '%d/%m/%Y',
    time_format: '%H:%M:%S',
    decimal_point: ',',
    thousands_sep: '.',
  },
  // The server has no terms of this language, so its users read English.
  pt_BR: {
    lang: 'pt_BR',
    date_format: '%d/%m/%Y',
    time_format: '%H:%M:%S',
    decimal_point: ',',
    thousands_sep: '.',
  },
};
