// These stores have a copy on the server, and register for the sync when they are loaded. So load them even if their
// panels are never opened. The sync also needs their default values to merge the settings of two computers.
import "../chart/alerts/alerts-store";
import "../chart/chart-prefs-store";
import "../chart/drawings/drawings-store";
import "../chart/chart-design-store";
import "../indicators/indicator-store";
