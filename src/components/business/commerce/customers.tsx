/*
 * Describes customers for the shared RecordTab, which gets their columns, form fields and wording
 * from one constant, so that the tab itself only passes on the project. The name shown is always
 * put together by customerName, while the form edits its parts separately.
 */
import { customerName } from '@/common/business/customer-name.pure';
import { Customer } from '@/common/records/commerce';
import { type BusinessRecordKind, RecordTab } from '@/src/components/records/record-tab';
import { statusColumn } from '@/src/components/records/status-badge';

const CUSTOMERS: BusinessRecordKind<Customer> = {
  reads: Customer,
  path: 'customers',
  title: 'Customers',
  columns: [
    {
      key: 'name',
      text: customerName,
      render: (customer) => <span className="font-medium">{customerName(customer)}</span>,
    },
    { key: 'email' },
    { key: 'phone' },
    statusColumn(),
  ],
  addLabel: 'Add customer',
  // Without a customer the editor is adding one, so the title must not try to name it.
  editorTitle: (customer) => (customer ? `Edit ${customerName(customer)}` : 'Add customer'),
  fields: [
    { key: 'first_name' },
    { key: 'last_name' },
    { key: 'email', type: 'email' },
    { key: 'phone' },
    { key: 'company_name', label: 'Company' },
    {
      key: 'status',
      type: 'select',
      options: [
        { value: 'active', label: 'Active' },
        { value: 'inactive', label: 'Inactive' },
      ],
    },
  ],
  deleteQuestion: (customer) => `Delete "${customerName(customer)}"?`,
  emptyText: 'No customers yet.',
};

export function CustomersTab({ projectId }: { projectId: string }) {
  return <RecordTab projectId={projectId} kind={CUSTOMERS} />;
}
