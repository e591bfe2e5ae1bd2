import { emailProblem } from '@/common/text/email-address.pure';

export interface Inquiry {
  name: string;
  email: string;
  company: string;
  teamSize: string;
  details: string;
}

/** What is missing first, in the words of the notice. */
export function inquiryProblem({ name, email, company }: Inquiry): string | null {
  if (!name.trim()) return 'Please enter your name';
  return emailProblem(email) ?? (company.trim() ? null : "Please enter your organization's name");
}

/** The letter that an inquiry becomes. */
export const inquiryMessage = ({ name, company, teamSize, details }: Inquiry): string =>
  [
    `Name: ${name}`,
    `Company: ${company}`,
    ...(teamSize ? [`Team size: ${teamSize}`] : []),
    '',
    'Inquiry: Corporate Training (from Brimlet Desktop)',
    ...(details ? ['', 'Details:', details] : ['']),
  ].join('\n');
